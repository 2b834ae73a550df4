// Records the tool calls of an answer, from the beginning of each call to its result.

import { Cause, Clock, Deferred, Effect, Exit, type Scope, Semaphore } from "effect"
import { generateID } from "#common/identifier.ts"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { FilePart, ToolPart, ToolState } from "#common/records/message.ts"
import { abortedCallState } from "#server/history/message/mark-aborted.ts"
import type { Session } from "#server/history/session/session.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"
import type { SnapshotNote } from "#server/session/changes/tool-changes.ts"
import { failureReason } from "#server/tool/call-error.ts"
import type { Attachment, ToolResult } from "#server/tool/tool.ts"

/** How long a cancelled answer waits for the results of its tools. */
const graceMs = 250

interface Call {
  part: ToolPart
  /** "aborted" is only assumed: the tool's own result replaces it, however late it arrives. */
  end: "open" | "aborted" | "settled"
  readonly settled: Deferred.Deferred<void>
  readonly lock: Semaphore.Semaphore
  progress: { isScheduled: boolean; storedAt: number }
}

interface CallHeader {
  readonly id: string
  readonly name: string
  readonly providerExecuted?: boolean
  readonly providerMetadata?: ProviderMetadata
  /** The user has made the call, not a model. */
  readonly userExecuted?: boolean
}

export function makeToolCalls(
  sessions: Session["Service"],
  scope: Scope.Scope,
  { sessionID, messageID }: { readonly sessionID: string; readonly messageID: string }
) {
  const calls = new Map<string, Call>()
  let hasStartedTool = false
  let hasRejection = false
  let hasCorrection = false

  /** Always stores the newest state, so that writes from several fibers can't end in the wrong order. */
  const store = (call: Call) => call.lock.withPermit(Effect.suspend(() => sessions.updatePart(call.part)))

  const setState = (call: Call, state: ToolState) => {
    call.part = { ...call.part, state }
  }

  /** Creates the part of a call when it begins, before any of its arguments has arrived. */
  const open = Effect.fnUntraced(function* (header: CallHeader) {
    const known = calls.get(header.id)
    const metadata = {
      ...known?.part.metadata,
      ...header.providerMetadata,
      ...(header.providerExecuted && executedByProvider),
      ...(header.userExecuted && { userExecuted: true })
    }
    const metadataField = Object.keys(metadata).length > 0 && { metadata }
    if (known !== undefined) {
      known.part = { ...known.part, tool: header.name, ...metadataField }
      return known
    }
    const call: Call = {
      part: {
        id: generateID("part"),
        sessionID,
        messageID,
        type: "tool",
        tool: header.name,
        callID: header.id,
        state: { status: "pending", input: {}, raw: "" },
        ...metadataField
      },
      end: "open",
      settled: Deferred.makeUnsafe(),
      lock: Semaphore.makeUnsafe(1),
      progress: { isScheduled: false, storedAt: 0 }
    }
    calls.set(header.id, call)
    yield* store(call)
    return call
  })

  /** Marks the call as running, just before its tool starts. */
  const run = Effect.fnUntraced(function* (header: CallHeader & { readonly input: unknown }) {
    const call = yield* open(header)
    if (call.end !== "open") return
    hasStartedTool ||= header.providerExecuted !== true
    const input = isRecord(header.input) ? header.input : {}
    setState(call, { status: "running", input, time: { start: yield* Clock.currentTimeMillis } })
    yield* store(call)
  })

  /** Updates a running call. Publishes it less and less often, because each time costs a write and a message. */
  const updateProgress = (callID: string, update: { readonly title?: string; readonly metadata?: JsonRecord }) =>
    Effect.gen(function* () {
      const call = calls.get(callID)
      if (call?.part.state.status !== "running") return
      const { state } = call.part
      setState(call, { ...state, ...update })
      if (call.progress.isScheduled) return
      const now = yield* Clock.currentTimeMillis
      const pauseMs = Math.min(Math.max((now - state.time.start) / 10, 100), 5000)
      call.progress.isScheduled = true
      const storeProgress = Effect.suspend(() => {
        call.progress = { isScheduled: false, storedAt: Date.now() }
        return call.part.state.status === "running" ? store(call) : Effect.void
      })
      yield* Effect.forkIn(Effect.delay(storeProgress, Math.max(call.progress.storedAt + pauseMs - now, 0)), scope)
    })

  /** Notes whether a call changes no files, so that a revert can ignore it. */
  const markHarmless = (callID: string, isHarmless: boolean) =>
    Effect.suspend(() => {
      const call = calls.get(callID)
      const { changesFiles, ...metadata } = call?.part.metadata ?? {}
      if (call === undefined || isHarmless === (changesFiles === false)) return Effect.void
      call.part = { ...call.part, metadata: { ...metadata, ...(isHarmless && { changesFiles: false }) } }
      // Store this now, because the server may die before the call ends.
      return updateProgress(callID, {})
    })

  /** Shows that a call waits for the snapshot before it, or that its changes can't be undone without one. */
  const noteSnapshot = (callID: string, snapshot: SnapshotNote | undefined) =>
    Effect.suspend(() => {
      const call = calls.get(callID)
      const { snapshot: known, ...metadata } = call?.part.metadata ?? {}
      // A call may belong to several periods of a step, of which one is missing.
      if (call === undefined || known === snapshot || known === "failed") return Effect.void
      if (isRecord(known) && snapshot !== "failed") return Effect.void
      call.part = { ...call.part, metadata: { ...metadata, ...(snapshot && { snapshot }) } }
      return store(call)
    })

  /** Stores the result of a call. Only the first result counts. */
  const settle = Effect.fnUntraced(function* (callID: string, exit: Exit.Exit<ToolResult, unknown>) {
    const call = calls.get(callID)
    if (call === undefined || call.end === "settled") return
    call.end = "settled"
    const { input } = call.part.state
    const end = yield* Clock.currentTimeMillis
    const time = { start: startOf(call.part.state) ?? end, end }
    if (Exit.isSuccess(exit)) {
      const { title, output, metadata, attachments } = exit.value
      const files = attachments?.map((file) => attachedTo({ sessionID, messageID }, file))
      setState(call, {
        status: "completed",
        input,
        title,
        output,
        metadata,
        ...(files !== undefined && { attachments: files }),
        time
      })
    } else if (Cause.hasInterruptsOnly(exit.cause)) {
      setState(call, abortedCallState(call.part.state, end))
    } else {
      const error = Cause.squash(exit.cause)
      const reason = failureReason(error)
      hasRejection ||= reason === "rejected" || reason === "dismissed"
      hasCorrection ||= reason === "corrected"
      // Keep what the running call has reported, such as the session of its subagent.
      const { metadata } = call.part.state.status === "running" ? call.part.state : {}
      setState(call, {
        status: "error",
        input,
        error: errorMessage(error),
        reason,
        ...(metadata && { metadata }),
        time
      })
    }
    // If the disk has no room for the result, store an error, which is shorter. Otherwise the call would seem to run
    // forever.
    yield* Effect.catchDefect(store(call), (error) => {
      const detail = diskFullMessage(error) ?? errorMessage(error)
      setState(call, {
        status: "error",
        input,
        error: `The tool ran, but its result could not be stored. ${detail}`,
        reason: failureReason(error),
        time
      })
      return store(call)
    })
    yield* Deferred.succeed(call.settled, undefined)
  }, Effect.uninterruptible)

  /** Removes the calls of a failed attempt before the request is repeated. None of our tools has started. */
  const removeAll = Effect.gen(function* () {
    for (const { part } of calls.values()) yield* sessions.removePart({ sessionID, messageID, partID: part.id })
    calls.clear()
  })

  /** Waits briefly for running tools, and then marks the remaining calls as aborted. */
  const finish = Effect.gen(function* () {
    const runningCalls = [...calls.values()].filter(({ part }) => part.state.status === "running")
    const ends = runningCalls.map((call) => Deferred.await(call.settled))
    yield* Effect.timeoutOption(Effect.all(ends, { concurrency: "unbounded", discard: true }), graceMs)
    const now = yield* Clock.currentTimeMillis
    for (const call of calls.values()) {
      if (call.end !== "open") continue
      call.end = "aborted"
      setState(call, abortedCallState(call.part.state, now))
      yield* store(call)
    }
  })

  return {
    open,
    run,
    updateProgress,
    markHarmless,
    noteSnapshot,
    settle,
    finish,
    removeAll,
    /** Whether one of our tools has started. Repeating the request would run it again. */
    hasStarted: () => hasStartedTool,
    /** How the calls of our own tools have ended. */
    outcome: (): "none" | "all failed" | "some succeeded" => {
      if (!hasStartedTool) return "none"
      const hasFailed = ({ part }: Call) => part.tool === "invalid" || part.state.status === "error"
      return [...calls.values()].every(hasFailed) ? "all failed" : "some succeeded"
    },
    /** Whether the user refused a call without telling the model what to do instead. */
    isRefused: () => hasRejection && !hasCorrection
  }
}

export type ToolCalls = ReturnType<typeof makeToolCalls>

/** Makes an attachment a part of the message, with a new identifier if it has none. */
export const attachedTo = (ids: Pick<FilePart, "sessionID" | "messageID">, file: Attachment): FilePart => ({
  id: generateID("part"),
  ...file,
  ...ids
})

const executedByProvider = { providerExecuted: true }

const startOf = (state: ToolState) => ("time" in state ? state.time.start : undefined)
