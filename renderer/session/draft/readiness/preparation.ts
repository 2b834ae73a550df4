// Prepares a new conversation in three steps: checks the connection, prepares the directory, opens it.

import { isRecord } from "#common/json.ts"
import { isTimeout } from "#renderer/sync/server/error.ts"

const FAILURE_CODES = ["login", "network", "timeout", "service", "locked", "account-changed"] as const

export type PreparationFailure = (typeof FAILURE_CODES)[number]
export type PreparationPhase = "idle" | "connecting" | "preparing" | "opening"
/** Resolves to undefined if there is no cloud to connect to. */
export type ConnectionCheck = () => Promise<{ ok: true } | { ok: false; code: string } | undefined>

export const CONNECTION_TTL_MS = 60_000
const TIMEOUT_MS = 30_000

export interface PreparationOptions {
  /** The account, server and draft. If this changes, the run is cancelled. */
  scope: () => string
  check?: ConnectionCheck | undefined
  /** Returns the directory to open. */
  prepare: (id: string, directory: string | undefined, signal: AbortSignal) => Promise<string>
  commit: (directory: string, id: string, signal: AbortSignal) => Promise<void>
  update: (phase: PreparationPhase, failure?: PreparationFailure, cause?: unknown) => void
  timeoutMs?: number
  connectionTTLMs?: number
}

/** Kept after a failed run, so that a retry reuses the directory that was already created. */
interface Operation {
  scope: string
  id: string
  selected: string | undefined
  directory?: string
}

export function createSessionPreparation(options: PreparationOptions) {
  const { timeoutMs = TIMEOUT_MS, connectionTTLMs = CONNECTION_TTL_MS } = options
  let currentRun: { controller: AbortController; ended: Promise<void> } | undefined
  let unfinishedOperation: Operation | undefined
  let connection: { scope: string; time: number } | undefined

  /** Concurrent callers share one run. Never rejects: errors are reported through `update`. */
  function run(selected?: string) {
    if (currentRun) return currentRun.ended
    const scope = options.scope()
    if (unfinishedOperation?.scope !== scope || unfinishedOperation.selected !== selected)
      unfinishedOperation = { scope, id: crypto.randomUUID(), selected }

    const controller = new AbortController()
    const { promise: ended, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(() => controller.abort(new DOMException("准备超时", "TimeoutError")), timeoutMs)
    currentRun = { controller, ended }

    function end(failure?: { cause: unknown }) {
      clearTimeout(timer)
      resolve()
      if (currentRun?.controller !== controller) return
      currentRun = undefined
      if (failure) connection = undefined
      else unfinishedOperation = undefined
      const code = failure && failureCode(failure.cause)
      if (code) console.warn("Could not prepare the conversation", failure.cause)
      options.update("idle", code, failure?.cause)
    }
    runSteps(unfinishedOperation, controller.signal).then(
      () => end(),
      (cause: unknown) => end({ cause })
    )
    return ended
  }

  async function runSteps(operation: Operation, signal: AbortSignal) {
    const { scope, id, selected } = operation
    const abortPromise = new Promise<never>((_, reject) =>
      signal.addEventListener("abort", () => reject(signal.reason))
    )

    // Stops waiting when the run is aborted, because a step may ignore the signal.
    async function runStep<Answer>(work: Promise<Answer>) {
      const answer = await Promise.race([work, abortPromise])
      signal.throwIfAborted()
      if (options.scope() !== scope) throw new DOMException("账号已切换", "AbortError")
      return answer
    }

    const isConnected = connection?.scope === scope && Date.now() - connection.time < connectionTTLMs
    if (options.check && !isConnected) {
      options.update("connecting")
      const result = await runStep(options.check())
      if (result?.ok === false) throw result
      if (result) connection = { scope, time: Date.now() }
    }
    options.update("preparing")
    operation.directory = await runStep(options.prepare(id, operation.directory ?? selected, signal))
    options.update("opening")
    await runStep(options.commit(operation.directory, id, signal))
  }

  function cancel(reset = false) {
    currentRun?.controller.abort(new DOMException("准备已取消", "AbortError"))
    currentRun = undefined
    if (reset) unfinishedOperation = connection = undefined
    options.update("idle")
  }

  return { run, retry: () => run(unfinishedOperation?.selected), cancel }
}

/** Returns undefined if the run was cancelled, which isn't a failure. */
function failureCode(cause: unknown): PreparationFailure | undefined {
  if (cause instanceof Error && cause.name === "AbortError") return undefined
  if (isTimeout(cause)) return "timeout"
  return FAILURE_CODES.find((code) => isRecord(cause) && cause["code"] === code) ?? "service"
}
