// The browser's debugging protocol on a page. By it scripts run at once: `executeJavaScript` waits until the page has
// stopped loading, which one with a font or a counter that hangs never does.

import type { WebContents } from "electron"

/** An isolated world: it shares the page's document, and not its globals. */
export type World = "research" | "knowledge" | "scholar" | "writing"

/** How the browser says that the document has gone in which a script was to run. */
const DOCUMENT_GONE = /navigated or closed|Cannot find context|context was destroyed|frame .*not found|No frame/i
const MAX_TRIES = 3

/** Attached for as long as the page lives, as its worlds go with the session. */
export function protocolOf(page: WebContents) {
  const { debugger: protocol } = page
  if (!protocol.isAttached()) protocol.attach("1.3")
  return protocol
}

/** The value of an expression, in the document that the page has by then. */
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
  // One of this name that the document has already is given again.
  const world = { frameId: frameTree.frame.id, worldName }
  const { executionContextId: contextId } = await protocol.sendCommand("Page.createIsolatedWorld", world)
  const asked = { expression, contextId, awaitPromise: true, returnByValue: true }
  const { result, exceptionDetails: thrown } = await protocol.sendCommand("Runtime.evaluate", asked)
  if (thrown) throw new Error(thrown.exception?.description ?? thrown.text)
  return result.value
}
