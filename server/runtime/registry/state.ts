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
  const build: (contributions: readonly Contribution<Draft>[]) => Effect.Effect<Value> = Effect.fnUntraced(
    function* (contributions) {
      const next = initial()
      const editableDraft = draft(next)
      for (const contribution of contributions) {
        const run = Effect.suspend(() => contribution.update(editableDraft) ?? Effect.void)
        const exit = yield* Effect.exit(Effect.withSpan(Effect.orDie(run), "State.reload.update"))
        contribution.failure = Exit.isFailure(exit) ? exit.cause : undefined
        if (contribution.failure === undefined) continue
        // In a rebuild started by another registry's transform, that transform may be the reason, so it gets the error.
        const isNested = (yield* Rebuilding).filter(({ isOver }) => !isOver).length > 1
        if (isNested || Cause.hasInterrupts(contribution.failure)) return yield* Effect.failCause(contribution.failure)
        yield* Effect.logWarning("what a plugin enters is left out, since it fails", contribution.failure)
        return yield* build(contributions.filter((other) => other !== contribution))
      }
      return next
    }
  )

  const buildAndPublish = Effect.gen(function* () {
    const next = yield* build(transforms)
    yield* Effect.withSpan(finalize?.(draft(next)) ?? Effect.void, "State.commit")
    current = next
    yield* announce ?? Effect.void
  })

  const rebuild = Effect.suspend(() => {
    const turn = { lock: permit, isOver: false }
    return buildAndPublish.pipe(
      Effect.updateService(Rebuilding, (outer) => [...outer, turn]),
      Effect.ensuring(Effect.sync(() => void (turn.isOver = true)))
    )
  })

  /** Fails for a transform that changes its own registry, which would be a deadlock. */
  const runExclusively = <A>(work: Effect.Effect<A>) =>
    Effect.flatMap(Rebuilding, (turns) =>
      turns.some(({ lock, isOver }) => lock === permit && !isOver)
        ? Effect.die(new Error("A registry can't be changed or reloaded by one of its own transforms"))
        : permit.withPermit(work)
    )
  const reload = runExclusively(rebuild)
  /** Rebuilds now, or at the end of the current batch. */
  const rebuildNowOrLater = (now: Effect.Effect<void>, outcome: Effect.Effect<void> = Effect.void) =>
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
        const contribution: Contribution<Draft> = { update }
        const dispose = Effect.suspend(() => {
          if (!transforms.includes(contribution)) return Effect.void
          transforms = transforms.filter((other) => other !== contribution)
          return rebuildNowOrLater(rebuild)
        }).pipe(runExclusively, Effect.uninterruptible)
        yield* runExclusively(Effect.sync(() => void (transforms = [...transforms, contribution])))
        yield* Effect.addFinalizer(() => dispose)
        yield* rebuildNowOrLater(
          reload,
          Effect.suspend(() =>
            contribution.failure === undefined ? Effect.void : Effect.failCause(contribution.failure)
          )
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
const Rebuilding = Context.Reference<readonly { readonly lock: Semaphore.Semaphore; readonly isOver: boolean }[]>(
  "@kestrune/registry/Rebuilding",
  { defaultValue: () => [] }
)

/** Runs an operation that changes registries. Each one is rebuilt once, after the operation has succeeded. */
export const batch = <A, E, R>(operation: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.flatMap(CurrentBatch, (outer) => {
    if (outer?.isOpen === true) return operation
    const newBatch: Batch = { isOpen: true, rebuilds: new Set(), outcomes: [], followers: [] }
    return operation.pipe(
      Effect.provideService(CurrentBatch, newBatch),
      Effect.ensuring(Effect.sync(() => void (newBatch.isOpen = false))),
      Effect.tap(() => allOf([...newBatch.rebuilds, ...newBatch.outcomes])),
      Effect.ensuring(Effect.suspend(() => Effect.forEach(newBatch.followers, (work) => work, { discard: true })))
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
