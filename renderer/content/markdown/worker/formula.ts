import katex, { ParseError } from "katex"
import { escapeHtml } from "#common/text/html.ts"
import { createLRUCache } from "#renderer/content/lru-cache.ts"

/** Cached, as a growing block is converted again with every delta. */
const cache = createLRUCache<string>(500)

export function typesetFormula(tex: string, display: boolean) {
  const key = `${display}:${tex}`
  return cache.get(key) ?? cache.set(key, render(tex, display))
}

function render(tex: string, displayMode: boolean) {
  try {
    // Not sanitized later: without `trust`, KaTeX creates no links, images, classes or styles on request.
    const options = { displayMode, trust: false, strict: false, maxSize: 20, macros: { ...macros } }
    const html = katex.renderToString(tex, options)
    return displayMode ? html : wrapEnd(html)
  } catch (error) {
    if (!(error instanceof ParseError)) console.warn("Could not typeset a formula", error)
    const reason = error instanceof ParseError ? error.rawMessage : ""
    return `<code data-slot="markdown-formula-source" title="${escapeHtml(reason)}">${escapeHtml(tex.trim())}</code>`
  }
}

/** Wraps the part after a formula's last possible line break, so that styles can keep the next character beside it. */
function wrapEnd(html: string) {
  const begin = html.lastIndexOf('<span class="katex-base">')
  const end = html.length - "</span></span>".length
  if (begin < 0) return html
  return `${html.slice(0, begin)}<span class="katex-end">${html.slice(begin, end)}</span>${html.slice(end)}`
}

/** Commands that formulas copied from a manuscript contain. */
const macros = { "\\label": "\\@firstoftwo{}{#1}", "\\mbox": "\\text{#1}" }
