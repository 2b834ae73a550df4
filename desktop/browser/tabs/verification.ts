// CNKI's check for human visitors sometimes comes as an empty page. Then reloading helps, and the panel says so.

import type { WebContents } from "electron"
import { isCnkiVerification } from "#common/research-sites.ts"

/** The check fills its page after it has loaded. */
const FILL_MS = 1500
const IS_EMPTY = "document.body?.childElementCount === 0"

export function watchBlankVerification(page: WebContents, onAnswer: (isBlank: boolean) => void) {
  page.on("did-stop-loading", () => {
    const address = page.getURL()
    const isThere = () => !page.isDestroyed() && page.getURL() === address
    if (!isCnkiVerification(address)) return
    setTimeout(async () => {
      if (!isThere()) return
      const answer = page.mainFrame.executeJavaScript(IS_EMPTY)
      const isBlank = await answer.then(Boolean, () => true)
      if (isThere()) onAnswer(isBlank)
    }, FILL_MS)
  })
}
