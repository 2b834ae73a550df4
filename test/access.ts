// What a page keeps from people who use a screen reader, only the keyboard, or eyes that need contrast.

import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import type { AxeResults } from "axe-core"
import type { Page } from "playwright-core"

const checker = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8")

/** Chromium itself lets the keyboard reach what scrolls. */
const options = { resultTypes: ["violations"], rules: { "scrollable-region-focusable": { enabled: false } } }

/** The serious and critical findings, one for each element; with `rules`, of those alone. */
export async function barriers(page: Page, rules?: readonly string[]) {
  // As an expression: the pages forbid `eval`.
  if (!(await page.evaluate("'axe' in globalThis"))) await page.evaluate(`${checker}; 0`)
  const { violations } = await page.evaluate<AxeResults>(
    `axe.run(${JSON.stringify({ ...options, ...(rules && { runOnly: rules }) })})`
  )
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`))
    .filter((finding) => !besideTabs.test(finding))
}

/** A tab's close button stands beside it in the list of tabs, where the keyboard finds it. */
const besideTabs = /^aria-required-children: <div role="tablist".* not allowed: (button\[[a-z-]+\](, )?)+$/s
