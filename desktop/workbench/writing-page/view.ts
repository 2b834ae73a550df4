// The layout of the writing product in its own panel: the editor fills the panel, and the toolbar can be shown and
// hidden.

import type { WebContents } from "electron"
import { logFailure } from "#desktop/shell/log/log.ts"
import { insertStyles } from "#desktop/workbench/view/inject.ts"

const HIDDEN_TOOLBAR = ".lambrek-editor-toolbar { display: none !important }"

/** The last request for each page, and the key of its CSS rule. */
const toolbars = new WeakMap<WebContents, { isShown: boolean; rule?: string }>()

/** Must be called after each load. */
export async function layOutWritingView(page: WebContents) {
  if (!page.getURL().includes("embed=1")) return
  await insertStyles(page, "writing-view").catch(logFailure("view", "failed to lay out a writing page"))
  await showWritingToolbar(page, toolbars.get(page)?.isShown ?? false)
}

export async function showWritingToolbar(page: WebContents, isShown: boolean) {
  const previous = toolbars.get(page)
  const request: { isShown: boolean; rule?: string } = { isShown }
  toolbars.set(page, request)
  // Fails if the document with the rule was replaced.
  if (previous?.rule) await page.removeInsertedCSS(previous.rule).catch(() => {})
  if (isShown || toolbars.get(page) !== request) return
  const rule = await page.insertCSS(HIDDEN_TOOLBAR)
  if (toolbars.get(page) === request) request.rule = rule
  else await page.removeInsertedCSS(rule)
}
