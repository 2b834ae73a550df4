import katex, { ParseError } from "katex"
import { escapeHTML } from "#renderer/review/markdown/html.ts"
import { createRecent } from "#renderer/review/recent.ts"

/** The live block is converted again with every delta, and its formulas with it. */
const cache = createRecent<string>(500)

export function typeset(tex: string, display: boolean) {
  const key = `${display}:${tex}`
  return cache.get(key) ?? cache.set(key, render(tex, display))
}

function render(tex: string, displayMode: boolean) {
  try {
    // This HTML is not sanitised: without `trust` KaTeX makes no links, images, classes or styles on request.
    const options = { displayMode, trust: false, strict: false, maxSize: 20, macros: { ...macros } }
    const html = katex.renderToString(tex, options)
    return displayMode ? html : wrapEnd(html)
  } catch (error) {
    if (!(error instanceof ParseError)) console.warn("Could not typeset a formula", error)
    const reason = error instanceof ParseError ? error.rawMessage : ""
    return `<code data-slot="markdown-formula-source" title="${escapeHTML(reason)}">${escapeHTML(tex.trim())}</code>`
  }
}

/** The last of the pieces between which a formula may be broken gets an element around it, for its style. */
function wrapEnd(html: string) {
  const [begin, end] = [html.lastIndexOf('<span class="katex-base">'), html.length - "</span></span>".length]
  if (begin < 0) return html
  return `${html.slice(0, begin)}<span class="katex-end">${html.slice(begin, end)}</span>${html.slice(end)}`
}

/** Formulas quoted from a manuscript bring these along. */
const macros = { "\\label": "\\@firstoftwo{}{#1}", "\\mbox": "\\text{#1}" }
