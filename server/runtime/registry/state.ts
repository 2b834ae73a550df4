// A registry that plugins and settings contribute to. Its value is never edited in place, but rebuilt with all
// transforms whenever one is added or removed.

import { Cause, Context, Effect, Exit, Scope, Semaphore } from "effect"

/** Changes the new value through a draft, synchronously or in the returned effect. Errors become defects. */
type Transform<Draft> = (draft: Draft) => Effect.Effect<unknown, unknown> | void

export interface Registration {
  /** Removes the transform before its scope closes. */
  readonly dispose: Effect.Effect<void>
}

/** The interface for contributors. */
export interface Registry<Draft> {
  /** Registers a transform until the caller's scope closes. Transforms run in the order of registration. */
  readonly transform: (update: Transform<Draft>) => Effect.Effect<Registration, never, Scope.Scope>
  readonly reload: () => Effect.Effect<void>
}

interface State<Value, Draft> extends Registry<Draft> {
  readonly get: () => Value
}

interface Options<Value, Draft> {
  readonly initial: () => Value
  readonly draft: (value: Value) => Draft
  /** Runs after all transforms. */
  readonly finalize?: (draft: Draft) => Effect.Effect<void>
  /** Runs after the new value has become visible to readers. */
  readonly announce?: Effect.Effect<unknown>
}

interface Contribution<Draft> {
  readonly update: Transform<Draft>
  /** The error if the last build had to leave out this transform. */
  failure?: Cause.Cause<never> | undefined
}

function create<Value, Draft>({ initial, draft, finalize, announce }: Options<Value, Draft>): State<Value, Draft> {
  const permit = Semaphore.makeUnsafe(1)
  let current = initial()
  let transforms: readonly Contribution<Draft>[] = []

  /** If a transform fails, starts again without it, because it may have made half of its changes. */
  const build: (working: readonly Contribution<Draft>[]) => Effect.Effect<Value> = Effect.fnUntraced(
    function* (working) {
      const next = initial()
      const editing = draft(next)
      for (const own of working) {
        const run = Effect.suspend(() => own.update(editing) ?? Effect.void)
        const exit = yield* Effect.exit(Effect.withSpan(Effect.orDie(run), "State.reload.update"))
        own.failure = Exit.isFailure(exit) ? exit.cause : undefined
        if (own.failure === undefined) continue
        // In a rebuild started by another registry's transform, that transform may be the reason, so it gets the error.
        const isNested = (yield* Rebuilding).filter(({ isOver }) => !isOver).length > 1
        if (isNested || Cause.hasInterrupts(own.failure)) return yield* Effect.failCause(own.failure)
        yield* Effect.logWarning("what a plugin enters is left out, since it fails", own.failure)
        return yield* build(working.filter((other) => other !== own))
      }
      return next
    }
  )

  const materialise = Effect.gen(function* () {
    const next = yield* build(transforms)
    yield* Effect.withSpan(finalize?.(draft(next)) ?? Effect.void, "State.commit")
    current = next
    yield* announce ?? Effect.void
  })

  const rebuild = Effect.suspend(() => {
    const turn = { of: permit, isOver: false }
    return materialise.pipe(
      Effect.updateService(Rebuilding, (outer) => [...outer, turn]),
      Effect.ensuring(Effect.sync(() => void (turn.isOver = true)))
    )
  })

  /** Fails for a transform that changes its own registry, which would be a deadlock. */
  const exclusively = <A>(work: Effect.Effect<A>) =>
    Effect.flatMap(Rebuilding, (turns) =>
      turns.some(({ of, isOver }) => of === permit && !isOver)
        ? Effect.die(new Error("A registry can't be changed or reloaded by one of its own transforms"))
        : permit.withPermit(work)
    )
  const reload = exclusively(rebuild)
  /** Rebuilds now, or at the end of the current batch. */
  const follow = (now: Effect.Effect<void>, outcome: Effect.Effect<void> = Effect.void) =>
    Effect.flatMap(CurrentBatch, (batch) => {
      if (batch?.isOpen !== true) return Effect.andThen(now, outcome)
      batch.rebuilds.add(reload)
      batch.outcomes.push(outcome)
      return Effect.void
    })

  return {
    get: () => current,
    transform: (update) =>
      Effect.gen(function* () {
        const own: Contribution<Draft> = { update }
        const dispose = Effect.suspend(() => {
          if (!transforms.includes(own)) return Effect.void
          transforms = transforms.filter((other) => other !== own)
          return follow(rebuild)
        }).pipe(exclusively, Effect.uninterruptible)
        yield* exclusively(Effect.sync(() => void (transforms = [...transforms, own])))
        yield* Effect.addFinalizer(() => dispose)
        yield* follow(
          reload,
          Effect.suspend(() => (own.failure === undefined ? Effect.void : Effect.failCause(own.failure)))
        )
        return { dispose }
      }).pipe(Effect.uninterruptible, Effect.withSpan("State.transform")),
    reload: () => reload
  }
}

export const State = { create }

/** `isOpen` is false after the end, because work started in a batch may outlive it. */
interface Batch {
  isOpen: boolean
  readonly rebuilds: Set<Effect.Effect<void>>
  /** Fail with the errors of the transforms that were registered in the batch. */
  readonly outcomes: Effect.Effect<void>[]
  readonly followers: Effect.Effect<unknown>[]
}

const CurrentBatch = Context.Reference<Batch | undefined>("@kestrune/registry/Batch", { defaultValue: () => undefined })

/** The rebuilds that the current fiber is part of. */
const Rebuilding = Context.Reference<readonly { readonly of: Semaphore.Semaphore; readonly isOver: boolean }[]>(
  "@kestrune/registry/Rebuilding",
  { defaultValue: () => [] }
)

/** Runs an operation that changes registries. Each one is rebuilt once, after the operation has succeeded. */
export const batch = <A, E, R>(operation: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.flatMap(CurrentBatch, (outer) => {
    if (outer?.isOpen === true) return operation
    const own: Batch = { isOpen: true, rebuilds: new Set(), outcomes: [], followers: [] }
    return operation.pipe(
      Effect.provideService(CurrentBatch, own),
      Effect.ensuring(Effect.sync(() => void (own.isOpen = false))),
      Effect.tap(() => allOf([...own.rebuilds, ...own.outcomes])),
      Effect.ensuring(Effect.suspend(() => Effect.forEach(own.followers, (work) => work, { discard: true })))
    )
  })

/** Runs all effects even if some fail, and fails with all errors. */
const allOf = Effect.fnUntraced(function* (work: readonly Effect.Effect<void>[]) {
  const exits = yield* Effect.forEach(work, Effect.exit)
  const reasons = exits.filter(Exit.isFailure).flatMap(({ cause }) => cause.reasons)
  if (reasons.length > 0) yield* Effect.failCause(Cause.fromReasons(reasons))
})

/** Runs the work after the registries have been rebuilt: at the end of the current batch, or at once without one. */
export const afterBatch = (work: Effect.Effect<unknown>) =>
  Effect.flatMap(CurrentBatch, (batch) =>
    batch?.isOpen === true ? Effect.sync(() => void batch.followers.push(work)) : Effect.asVoid(work)
  )
