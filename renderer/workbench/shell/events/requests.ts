// Handles requests that the main process sends for the visible conversation.

import { createFreshness } from "#renderer/kit/freshness.ts"
import { listenTo, sendRequest } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import { isForVisibleConversation, type ShellState } from "#renderer/workbench/shell/state/shell-state.ts"

const HEAD_START_MS = 500

/**
 * Every window that shows the conversation receives the request, and the first one to claim it opens the browser. The
 * agent continues with that window's page, so windows whose claim was refused wait longer from then on.
 */
export function claimBrowserRequests(state: ShellState, native: ShellBridge | undefined, showBrowser: () => void) {
  const freshness = createFreshness({ scope: () => state.conversationID, account: () => accountKey(state) })
  let wasRefused = false
  listenTo("quorvel:browser-request", async (request) => {
    if (!isForVisibleConversation(state, request)) return
    const isFresh = freshness.capture()
    if (wasRefused) await new Promise((resolve) => setTimeout(resolve, HEAD_START_MS))
    if (!isFresh()) return
    const isOurs = await native?.browser?.claim(request.id).catch(logFailure("claim the agent's browser command"))
    wasRefused = isOurs === false
    if (isOurs && isFresh()) showBrowser()
  })
}

/** Passes requests from a writing page's sidebar to the message box. Returns a function that stops it. */
export function registerWritingChatInput(native: ShellBridge | undefined, sessionID: () => string | undefined) {
  const host = native?.workspaceTabs
  if (!host) return () => {}
  return host.subscribe(async ({ selectionInput }) => {
    if (!selectionInput) return
    const handled = sendRequest("quorvel:word-input", { ...selectionInput.input, sessionID: sessionID() })
    const isAccepted = await Promise.resolve(handled).catch(logFailure("send the request of a writing page"))
    await host
      .completeSelection(selectionInput.requestID, isAccepted === true)
      .catch(logFailure("answer a writing page"))
  })
}
