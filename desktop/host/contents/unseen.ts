// Draws a page and its window while the user can't see them. The browser only does that if a protocol session makes the
// page believe that it has the focus. A second session then corrects what the page believes, and the browser goes on
// drawing for the first one.

import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import type { Page } from "#desktop/host/contents/page.ts"

const drawingSessions = new Map<string, Channel>()
let lastChange: Promise<unknown> = Promise.resolve()

/** Changes run one after another. */
export function drawUnseen(page: Page, isDrawn: boolean) {
  const change = lastChange.then(() => (isDrawn ? startDrawing(page) : stopDrawing(page)))
  lastChange = change.catch(() => "reported by the caller")
  return change
}

async function startDrawing(page: Page) {
  const ignoreFocus = (isIgnored: boolean) => page.evaluateIn("watch", `globalThis.ignoresFocus = ${isIgnored}`)
  await ignoreFocus(true)
  try {
    for (const { targetId } of [page.frame, page]) {
      if (drawingSessions.has(targetId)) continue
      const session = await browser.attach(targetId)
      drawingSessions.set(targetId, session)
      session.on("ended", () => drawingSessions.delete(targetId))
      await pretendFocus(session, true)
      const corrector = await browser.attach(targetId)
      await pretendFocus(corrector, true)
      await pretendFocus(corrector, false)
      await browser.detach(corrector)
    }
  } finally {
    await ignoreFocus(false)
  }
}

async function stopDrawing(page: Page) {
  for (const { targetId } of [page.frame, page]) {
    const session = drawingSessions.get(targetId)
    if (session) await browser.detach(session)
  }
}

const pretendFocus = (session: Channel, enabled: boolean) =>
  session.send("Emulation.setFocusEmulationEnabled", { enabled })
