// A debugging feature that shows the focus style of all focusable elements.

import type { Debugger, WebContents } from "electron"

const FOCUSABLE = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]'

/**
 * `isOurs` tells whether the debugger was attached here. `nodes` gathers the ids of repeated
 * calls, so that switching off also resets elements found earlier.
 */
const sessions = new WeakMap<WebContents, { isOurs: boolean; nodes: Set<number> }>()

export async function setForceFocus(page: WebContents, enabled: boolean) {
  const protocol = page.debugger
  if (!enabled) {
    const session = sessions.get(page)
    sessions.delete(page)
    // Commands need an attached debugger, so after a detach there is nothing left to reset.
    if (!session || !protocol.isAttached()) return
    // The empty list lifts the forced state. It must be awaited, because detaching first would cut
    // off the commands.
    await forcePseudoClasses(protocol, session.nodes, [])
    // A debugger that was already attached before belongs to someone else and stays attached.
    if (session.isOurs) protocol.detach()
    return
  }

  const session = sessions.get(page) ?? attach(page)
  // The CSS domain requires the DOM domain to be enabled first.
  await protocol.sendCommand("DOM.enable")
  await protocol.sendCommand("CSS.enable")
  const { root } = await protocol.sendCommand("DOM.getDocument", { depth: -1, pierce: true })
  const { nodeIds } = await protocol.sendCommand("DOM.querySelectorAll", { nodeId: root.nodeId, selector: FOCUSABLE })
  for (const id of nodeIds) session.nodes.add(id)
  await forcePseudoClasses(protocol, nodeIds, ["focus", "focus-visible"])
}

function attach(page: WebContents) {
  const session = { isOurs: !page.debugger.isAttached(), nodes: new Set<number>() }
  if (session.isOurs) page.debugger.attach("1.3")
  // However the debugger is detached, the next call must attach it again instead of reusing this
  // session.
  page.debugger.once("detach", () => sessions.delete(page))
  sessions.set(page, session)
  return session
}

/** Errors are ignored, because an element may have been removed from the page. */
const forcePseudoClasses = (protocol: Debugger, nodes: Iterable<number>, forcedPseudoClasses: string[]) =>
  Promise.allSettled(
    [...nodes].map((nodeId) => protocol.sendCommand("CSS.forcePseudoState", { nodeId, forcedPseudoClasses }))
  )
