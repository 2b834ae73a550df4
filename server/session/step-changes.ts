// Which files each step changes. Snapshots are taken around its writing tools only: a step that reads or talks costs
// nothing, and what the user types while the model thinks is not taken for the agent's work.

import { Context, Deferred, Effect, Fiber, Latch, Layer, Semaphore } from "effect"
import { generateID } from "#common/identifier.ts"
import { type AssistantMessage, type Part, type StoredMessage } from "#common/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { type Capture, type Patch, Snapshot } from "#server/project/snapshot/snapshot.ts"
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
export const readOnlyTools = new Set([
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

/**
 * Whether an answer may have changed files that no patch lists: its snapshots were off or failed, its server was
 * killed, or its subagent went on in the background.
 */
export const isUnrecorded = ({ parts }: StoredMessage) => {
  const starts = parts.filter((part) => part.type === "step-start")
  // A line that the user has run herself is no step, and is not taken back.
  if (starts.length === 0) return false
  return parts.some(isBackgroundTask) || (parts.some(mayHaveWritten) && starts.every((part) => !part.snapshot))
}

export const canWrite = (tool: string) => !readOnlyTools.has(tool)

const mayHaveWritten = (part: Part) =>
  part.type === "tool" &&
  canWrite(part.tool) &&
  part.metadata?.["providerExecuted"] !== true &&
  (part.state.status === "completed" || Object.keys(part.state.input).length > 0)

const isBackgroundTask = (part: Part) =>
  part.type === "tool" &&
  part.tool === "task" &&
  part.state.status === "completed" &&
  part.state.metadata["background"] === true

/** The end of a step that is still being recorded. */
interface Recording {
  readonly sessionID: string
  readonly parentID: string
  /** The folder after the step; what is written from then on belongs to the next one. */
  readonly captured: Deferred.Deferred<Capture | undefined>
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
      start ??= { capture: yield* captureStart(answer) }
      // Stopped while it waited: nobody would record what it does now.
      if (hasEnded) yield* Effect.interrupt
    }).pipe(first.withPermit)

    const count = (change: number) =>
      Effect.sync(() => ((running += change) === 0 ? noneRunning.openUnsafe() : noneRunning.closeUnsafe()))

    const end = Effect.gen(function* () {
      const before = start?.capture
      hasEnded = true
      if (before === undefined) return
      const captured = Deferred.makeUnsafe<Capture | undefined>()
      // A command that was stopped may write until it has really ended.
      const patch = Effect.andThen(Effect.timeoutOption(noneRunning.await, "10 seconds"), snapshots.patch(before))
      const fiber = yield* patch.pipe(
        Effect.tap((found) => Deferred.succeed(captured, found?.now)),
        Effect.ensuring(Deferred.succeed(captured, undefined)),
        Effect.flatMap((found) => (found === undefined ? Effect.void : store(answer, before, found))),
        Effect.ignoreCause({ log: "Warn" }),
        Effect.interruptible,
        Effect.forkDetach
      )
      const recording = { sessionID, parentID: answer.parentID, captured, fiber }
      recordings.add(recording)
      fiber.addObserver(() => recordings.delete(recording))
    })

    const during: StepWatch["during"] = (tool) => (work) =>
      canWrite(tool)
        ? Effect.andThen(
            begin,
            Effect.acquireUseRelease(
              count(1),
              () => work,
              () => count(-1)
            )
          )
        : work
    return { during, end }
  })

  /** A scan that is still running for the turn's last step is as fresh as a new one, and spares the wait for both. */
  const captureStart = Effect.fnUntraced(function* ({ sessionID, parentID }: AssistantMessage) {
    const running = (yield* recordingsOf(sessionID)).filter(({ captured }) => !Deferred.isDoneUnsafe(captured))
    const captures = yield* Effect.forEach(running, ({ captured }) => Deferred.await(captured))
    const fresh = running.at(-1)?.parentID === parentID ? captures.at(-1) : undefined
    return fresh ?? (yield* snapshots.track())
  })

  /** The snapshots go onto the step also when it has changed nothing: they say that this is known. */
  const store = Effect.fnUntraced(function* (
    { sessionID, id: messageID, parentID }: AssistantMessage,
    before: Capture,
    { now, patch }: { readonly now: Capture; readonly patch?: Patch }
  ) {
    if (patch) yield* sessions.updatePart({ id: generateID("part"), sessionID, messageID, type: "patch", ...patch })
    for (const part of (yield* messages.get({ sessionID, messageID })).parts) {
      if (part.type === "step-start") yield* sessions.updatePart({ ...part, snapshot: before.hash })
      if (part.type === "step-finish") yield* sessions.updatePart({ ...part, snapshot: now.hash })
    }
    if (patch) yield* summary.summarize({ sessionID, messageID: parentID })
  })

  return StepChanges.of({
    watch,
    settled: Effect.fnUntraced(function* (sessionID) {
      for (const { fiber } of yield* recordingsOf(sessionID)) yield* Fiber.await(fiber)
    })
  })
}
