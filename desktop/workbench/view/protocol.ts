// Runs scripts through the DevTools protocol, because Electron's `executeJavaScript` waits until the page has stopped
// loading. Some pages never do, for example if the request for a font hangs.

import type { WebContents } from "electron"

/** The name of an isolated world, which shares the DOM with the page, but not the global variables. */
export type World = "research" | "knowledge" | "scholar" | "writing"

/** Chromium's error messages if the document was replaced while a script was running. */
const DOCUMENT_GONE = /navigated or closed|Cannot find context|context was destroyed|frame .*not found|No frame/i
const MAX_TRIES = 3

/** The protocol stays attached, because the isolated worlds are lost when it is detached. */
export function protocolOf(page: WebContents) {
  const { debugger: protocol } = page
  if (!protocol.isAttached()) protocol.attach("1.3")
  return protocol
}

/**
 * Closes a page without asking it. While the debugger is attached, Chromium would wait forever for the answer of a page
 * that hangs.
 */
export function discardPage(page: WebContents) {
  if (page.isDestroyed()) return
  page.debugger.detach()
  page.close()
}

/** Evaluates an expression. Retries if the page navigates meanwhile. */
export async function evaluateInWorld<Value>(page: WebContents, world: World, expression: string): Promise<Value> {
  for (let tries = 1; ; tries++) {
    try {
      return await evaluate(page, world, expression)
    } catch (error) {
      if (tries === MAX_TRIES || page.isDestroyed() || !DOCUMENT_GONE.test(String(error))) throw error
    }
  }
}

async function evaluate(page: WebContents, worldName: World, expression: string) {
  const protocol = protocolOf(page)
  const { frameTree } = await protocol.sendCommand("Page.getFrameTree")
  // Returns the existing world if there is one with this name.
  const world = { frameId: frameTree.frame.id, worldName }
  const { executionContextId: contextId } = await protocol.sendCommand("Page.createIsolatedWorld", world)
  const evaluation = { expression, contextId, awaitPromise: true, returnByValue: true }
  const { result, exceptionDetails: thrown } = await protocol.sendCommand("Runtime.evaluate", evaluation)
  if (thrown) throw new Error(thrown.exception?.description ?? thrown.text)
  return result.value
}
