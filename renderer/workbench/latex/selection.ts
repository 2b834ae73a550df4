// Tells the main process which LaTeX file is open in each conversation, because the agent's tools work on that file.

import { createComputed, createMemo, on } from "solid-js"
import type { LatexSelection } from "#common/latex/records.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { scopeIdentity } from "#renderer/workbench/scope-key.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { accountKey, type AccountState, conversationScope } from "#renderer/workbench/shell/state/account.ts"

type Bridge = Pick<ShellBridge, "latex"> | undefined

interface Entry {
  value: LatexSelection | null
  pending: Promise<void>
  failed: boolean
}

/** The latest entry of each scope. */
const queues = new WeakMap<object, Map<string, Entry>>()

/** Writes of one scope are sent in order. A draft's selection is only stored, and later applied to its session. */
export function selectLatex(bridge: Bridge, scope: string, selection: LatexSelection | null) {
  const latex = bridge?.latex
  const identity = scopeIdentity(scope)
  if (!bridge || !latex || !identity) return Promise.resolve()
  const queue = queues.get(bridge) ?? new Map<string, Entry>()
  const value = selection && { ...selection }

  const pending = Promise.allSettled([queue.get(scope)?.pending]).then(async () => {
    if (!identity.sessionID) return
    const answer = await latex.select(value, identity.sessionID, identity.accountID)
    if (!answer.ok) throw new Error(answer.code)
  })
  const entry = { value, pending, failed: false }
  pending.catch((error: unknown) => {
    entry.failed = true
    logFailure("tell the agent which LaTeX file is shown")(error)
  })
  queues.set(bridge, queue.set(scope, entry))
  return pending
}

/** Captures the current selection. The returned function writes it for a session, and rejects if that fails. */
export function captureLatexSelection(bridge: Bridge, from: string) {
  const captured = latestEntry(bridge, from)
  return async (to: string) => {
    const entry = latestEntry(bridge, from)
    if (to === from) {
      if (entry?.failed) void selectLatex(bridge, to, entry.value)
      return flushLatexSelection(bridge, to)
    }
    // A new session has no selection that would need to be cleared. This also avoids an error while offline.
    if (captured && (captured.value || latestEntry(bridge, to))) await selectLatex(bridge, to, captured.value)
    await flushLatexSelection(bridge, to)
    // Deleted last, so that a retry after a failed write still finds the selection.
    if (bridge && latestEntry(bridge, from) === captured) queues.get(bridge)?.delete(from)
  }
}

export function clearLatexSelection(bridge: Bridge, scope: string, projectID: string) {
  if (latestEntry(bridge, scope)?.value?.projectID === projectID) void selectLatex(bridge, scope, null)
}

/** Rejects if the last write of the scope has failed. */
export const flushLatexSelection = async (bridge: Bridge, scope: string) => latestEntry(bridge, scope)?.pending

function forgetLatexSelections(bridge: Bridge) {
  if (bridge) queues.delete(bridge)
}

/** Makes sure that a session's file is selected before its first prompt is sent. */
export function registerLatexSessionSync(options: { state: AccountState; native: Bridge; t: Translator["t"] }) {
  const { state, native, t } = options
  const account = createMemo(() => accountKey(state))
  const freshness = createFreshness({ account })
  createComputed(on(account, () => forgetLatexSelections(native), { defer: true }))

  listenTo("quorvel:session-prepare", ({ register, ...conversation }) => {
    const isFresh = freshness.capture()
    const carryOver = captureLatexSelection(native, conversationScope(state, conversation))
    register(async (id) => {
      if (!isFresh()) throw new Error("Account changed")
      // The user sees this message, and the prompt is not sent.
      await carryOver(conversationScope(state, { id })).catch((cause: unknown) => {
        throw new Error(t("quorvel.workspace.selectionFailed"), { cause })
      })
    })
  })
}

const latestEntry = (bridge: Bridge, scope: string) => bridge && queues.get(bridge)?.get(scope)
