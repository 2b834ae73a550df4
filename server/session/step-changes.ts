// Which files each step changes. Snapshots are taken around its writing tools only: a step that reads or talks costs
// nothing, and what the user types while the model thinks is not taken for the agent's work.

import { Context, Effect, Fiber, Latch, Layer, Semaphore } from "effect"
import { generateID } from "#common/identifier.ts"
import { type AssistantMessage } from "#common/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { type Capture, Snapshot } from "#server/project/snapshot/snapshot.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { SessionSummary } from "#server/session/summary.ts"

export interface StepWatch {
  /** A tool that can write begins once the step's snapshot is there. */
  readonly during: (tool: string) => <A, E, R>(work: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  /** Stores the step's patch and the turn's summary in the background, while the model is asked again. */
  readonly end: Effect.Effect<void>
}

export class StepChanges extends Context.Service<
  StepChanges,
  {
    readonly watch: (answer: AssistantMessage) => Effect.Effect<StepWatch>
    /** Ends when the changes of all ended steps of the session are stored. */
    readonly settled: (sessionID: string) => Effect.Effect<void>
  }
>()("@kestrune/StepChanges") {
  static readonly layer = Layer.effect(StepChanges, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: StepChanges,
    layer: StepChanges.layer,
    dependencies: [MessageV2.node, Session.node, SessionSummary.node, Snapshot.node]
  })
}

/** Every other tool may write, those of plugins and outside servers too. */
const readOnlyTools = new Set([
  "glob",
  "grep",
  "invalid",
  "lsp",
  "plan_exit",
  "question",
  "read",
  "skill",
  "StructuredOutput",
  "todowrite",
  "webfetch",
  "websearch"
])

/** The end of a step that is still being recorded. */
interface Recording {
  readonly sessionID: string
  /** Opens when the files have been looked at; what is written from then on belongs to the next step. */
  readonly captured: Latch.Latch
  readonly fiber: Fiber.Fiber<void>
}

function* make() {
  const messages = yield* MessageV2
  const sessions = yield* Session
  const snapshots = yield* Snapshot
  const summary = yield* SessionSummary
  const currentRecordings = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => new Set<Recording>()),
      // A turn that is ended by closing its folder can be taken back too.
      (recordings) => {
        const fibers = [...recordings].map(({ fiber }) => fiber)
        return Effect.andThen(Effect.timeoutOption(Fiber.awaitAll(fibers), "2 seconds"), Fiber.interruptAll(fibers))
      }
    )
  )
  const recordingsOf = (sessionID: string) =>
    Effect.map(currentRecordings, (all) => [...all].filter((recording) => recording.sessionID === sessionID))

  const watch = Effect.fnUntraced(function* (answer: AssistantMessage) {
    const { sessionID } = answer
    const recordings = yield* currentRecordings
    const first = Semaphore.makeUnsafe(1)
    const noneRunning = Latch.makeUnsafe(true)
    let running = 0
    let hasEnded = false
    let start: { readonly capture: Capture | undefined } | undefined
    yield* snapshots.prepare()

    const begin = Effect.gen(function* () {
      if (start === undefined) {
        for (const { captured } of yield* recordingsOf(sessionID)) yield* captured.await
        start = { capture: yield* snapshots.track() }
      }
      // Stopped while it waited: nobody would record what it does now.
      if (hasEnded) yield* Effect.interrupt
    }).pipe(first.withPermit)

    const count = (change: number) =>
      Effect.sync(() => ((running += change) === 0 ? noneRunning.openUnsafe() : noneRunning.closeUnsafe()))

    const end = Effect.gen(function* () {
      const before = start?.capture
      hasEnded = true
      if (before === undefined) return
      const captured = Latch.makeUnsafe()
      // A command that was stopped may write until it has really ended.
      const patch = Effect.andThen(Effect.timeoutOption(noneRunning.await, "10 seconds"), snapshots.patch(before))
      const fiber = yield* Effect.ensuring(patch, captured.open).pipe(
        Effect.flatMap((found) => (found === undefined ? Effect.void : store(answer, found))),
        Effect.ignoreCause({ log: "Warn" }),
        Effect.interruptible,
        Effect.forkDetach
      )
      const recording = { sessionID, captured, fiber }
      recordings.add(recording)
      fiber.addObserver(() => recordings.delete(recording))
    })

    const during: StepWatch["during"] = (tool) => (work) =>
      readOnlyTools.has(tool)
        ? work
        : Effect.andThen(
            begin,
            Effect.acquireUseRelease(
              count(1),
              () => work,
              () => count(-1)
            )
          )
    return { during, end }
  })

  const store = Effect.fnUntraced(function* (
    { sessionID, id: messageID, parentID }: AssistantMessage,
    patch: NonNullable<Effect.Success<ReturnType<typeof snapshots.patch>>>
  ) {
    yield* sessions.updatePart({ id: generateID("part"), sessionID, messageID, type: "patch", ...patch })
    for (const part of (yield* messages.get({ sessionID, messageID })).parts) {
      if (part.type === "step-start") yield* sessions.updatePart({ ...part, snapshot: patch.hash })
      if (part.type === "step-finish") yield* sessions.updatePart({ ...part, snapshot: patch.after })
    }
    yield* summary.summarize({ sessionID, messageID: parentID })
  })

  return StepChanges.of({
    watch,
    settled: Effect.fnUntraced(function* (sessionID) {
      for (const { fiber } of yield* recordingsOf(sessionID)) yield* Fiber.await(fiber)
    })
  })
}
