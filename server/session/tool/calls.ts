// The tool calls of one answer, from the model's first sign of a call to the result that it reads.

import { Cause, Clock, Deferred, Effect, Exit, type Scope, Semaphore } from "effect"
import { generateID } from "#common/identifier.ts"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { FilePart, ToolPart, ToolState } from "#common/message.ts"
import { aborted } from "#server/history/message/cut-off.ts"
import type { Session } from "#server/history/session/session.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"
import type { Attachment, ToolResult } from "#server/tool/tool.ts"

/** How long a cancelled answer waits for its tools to say how they ended. */
const graceMs = 250

interface Call {
  part: ToolPart
  /** "aborted" is only what we suppose: the tool's own word replaces it, however late. */
  end: "open" | "aborted" | "settled"
  readonly settled: Deferred.Deferred<void>
  readonly lock: Semaphore.Semaphore
  progress: { waiting: boolean; storedAt: number }
}

interface Sign {
  readonly id: string
  readonly name: string
  readonly providerExecuted?: boolean
  readonly providerMetadata?: ProviderMetadata
  /** No model has made the call. */
  readonly userExecuted?: boolean
}

export function toolCalls(
  sessions: Session["Service"],
  scope: Scope.Scope,
  { sessionID, messageID }: { readonly sessionID: string; readonly messageID: string }
) {
  const calls = new Map<string, Call>()
  let started = false
  let rejected = false
  let corrected = false

  /** Always stores the newest state, so that writes from several fibers can't end in the wrong order. */
  const store = (call: Call) => call.lock.withPermit(Effect.suspend(() => sessions.updatePart(call.part)))

  const set = (call: Call, state: ToolState) => {
    call.part = { ...call.part, state }
  }

  /** The first sign of a call makes its part, before any argument arrives. */
  const open = Effect.fnUntraced(function* (sign: Sign) {
    const known = calls.get(sign.id)
    const metadata = {
      ...known?.part.metadata,
      ...sign.providerMetadata,
      ...(sign.providerExecuted && executed),
      ...(sign.userExecuted && { userExecuted: true })
    }
    const marked = Object.keys(metadata).length > 0 && { metadata }
    if (known !== undefined) {
      known.part = { ...known.part, tool: sign.name, ...marked }
      return known
    }
    const call: Call = {
      part: {
        id: generateID("part"),
        sessionID,
        messageID,
        type: "tool",
        tool: sign.name,
        callID: sign.id,
        state: { status: "pending", input: {}, raw: "" },
        ...marked
      },
      end: "open",
      settled: Deferred.makeUnsafe(),
      lock: Semaphore.makeUnsafe(1),
      progress: { waiting: false, storedAt: 0 }
    }
    calls.set(sign.id, call)
    yield* store(call)
    return call
  })

  /** The call's tool is about to begin, and whoever looks sees it run. */
  const run = Effect.fnUntraced(function* (sign: Sign & { readonly input: unknown }) {
    const call = yield* open(sign)
    if (call.end !== "open") return
    started ||= sign.providerExecuted !== true
    const input = isRecord(sign.input) ? sign.input : {}
    set(call, { status: "running", input, time: { start: yield* Clock.currentTimeMillis } })
    yield* store(call)
  })

  /** Shows a running call's news, often at first and then ever less often: each time is a write and a message. */
  const progress = (callID: string, update: { readonly title?: string; readonly metadata?: JsonRecord }) =>
    Effect.gen(function* () {
      const call = calls.get(callID)
      if (call?.part.state.status !== "running") return
      const { state } = call.part
      set(call, { ...state, ...update })
      if (call.progress.waiting) return
      const now = yield* Clock.currentTimeMillis
      const pauseMs = Math.min(Math.max((now - state.time.start) / 10, 100), 5000)
      call.progress.waiting = true
      const show = Effect.suspend(() => {
        call.progress = { waiting: false, storedAt: Date.now() }
        return call.part.state.status === "running" ? store(call) : Effect.void
      })
      yield* Effect.forkIn(Effect.delay(show, Math.max(call.progress.storedAt + pauseMs - now, 0)), scope)
    })

  /** Whoever takes the answer back need not ask what the call has changed. */
  const markHarmless = (callID: string, isHarmless: boolean) =>
    Effect.suspend(() => {
      const call = calls.get(callID)
      const { changesFiles, ...metadata } = call?.part.metadata ?? {}
      if (call === undefined || isHarmless === (changesFiles === false)) return Effect.void
      call.part = { ...call.part, metadata: { ...metadata, ...(isHarmless && { changesFiles: false }) } }
      // The server may die before the call ends.
      return progress(callID, {})
    })

  /** Every call ends here, once. */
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
      set(call, {
        status: "completed",
        input,
        title,
        output,
        metadata,
        ...(files !== undefined && { attachments: files }),
        time
      })
    } else if (Cause.hasInterruptsOnly(exit.cause)) {
      set(call, aborted(call.part.state, end))
    } else {
      const error = Cause.squash(exit.cause)
      const tag = isRecord(error) ? error["_tag"] : undefined
      rejected ||= tag === "PermissionRejectedError" || tag === "QuestionRejectedError"
      corrected ||= tag === "PermissionCorrectedError"
      // What the call has shown so far still holds, such as the session in which its subagent worked.
      const { metadata } = call.part.state.status === "running" ? call.part.state : {}
      set(call, { status: "error", input, error: errorMessage(error), ...(metadata && { metadata }), time })
    }
    // The call must not stay running for want of room for its result: an error takes less.
    yield* Effect.catchDefect(store(call), (error) => {
      const reason = diskFullMessage(error) ?? errorMessage(error)
      set(call, { status: "error", input, error: `The tool ran, but its result could not be stored. ${reason}`, time })
      return store(call)
    })
    yield* Deferred.succeed(call.settled, undefined)
  }, Effect.uninterruptible)

  /** The answer broke off before any tool of ours began, and will be told anew. */
  const abandon = Effect.gen(function* () {
    for (const { part } of calls.values()) yield* sessions.removePart({ sessionID, messageID, partID: part.id })
    calls.clear()
  })

  /** Gives the tools that still run a moment, and then no call stays open. */
  const finish = Effect.gen(function* () {
    const running = [...calls.values()].filter(({ part }) => part.state.status === "running")
    const ends = running.map((call) => Deferred.await(call.settled))
    yield* Effect.timeoutOption(Effect.all(ends, { concurrency: "unbounded", discard: true }), graceMs)
    const now = yield* Clock.currentTimeMillis
    for (const call of calls.values()) {
      if (call.end !== "open") continue
      call.end = "aborted"
      set(call, aborted(call.part.state, now))
      yield* store(call)
    }
  })

  return {
    open,
    run,
    progress,
    markHarmless,
    settle,
    finish,
    abandon,
    /** A tool of ours has begun: repeating the model's answer would run it again. */
    hasStarted: () => started,
    /** What has come of the calls of our own tools. */
    outcome: (): "none" | "all failed" | "some succeeded" => {
      if (!started) return "none"
      const hasFailed = ({ part }: Call) => part.tool === "invalid" || part.state.status === "error"
      return [...calls.values()].every(hasFailed) ? "all failed" : "some succeeded"
    },
    /** The user said no, and nothing that the model could act on. */
    isRefused: () => rejected && !corrected
  }
}

export type ToolCalls = ReturnType<typeof toolCalls>

/** An attachment that has no identifier yet gets one. */
export const attachedTo = (place: Pick<FilePart, "sessionID" | "messageID">, file: Attachment): FilePart => ({
  id: generateID("part"),
  ...file,
  ...place
})

const executed = { providerExecuted: true }

const startOf = (state: ToolState) => ("time" in state ? state.time.start : undefined)
