// Code blocks: their frame, and the spans of one that is still growing.

import { CODE_CLASS } from "#renderer/review/markdown/html.ts"
import type { HighlightToken } from "#renderer/review/markdown/protocol.ts"
import type { CodeBlock } from "#renderer/review/markdown/render/block.ts"

/** Puts a frame with a place for the copy button around a `pre`. */
export function ensureCodeWrapper(pre: Element) {
  const wrapper = document.createElement("div")
  const host = document.createElement("div")
  wrapper.dataset["component"] = "markdown-code"
  host.dataset["slot"] = "markdown-copy-button"
  applyCodeMetadata(wrapper, /\blanguage-(\S+)/.exec(pre.querySelector("code")?.className ?? "")?.[1])
  pre.replaceWith(wrapper)
  wrapper.append(pre, host)
}

/** `previous` is the code that the element shows. Spans that are still right stay. */
export function updateCodeBlock(element: HTMLElement, block: CodeBlock, previous: CodeBlock | undefined) {
  const code = (previous && element.querySelector("code")) ?? createCode(element)
  if (block.language !== previous?.language) {
    code.className = `language-${block.language}`
    applyCodeMetadata(element.querySelector("div"), block.language)
  }
  const grown = previous?.key === block.key && previous.generation === block.generation
  const settled = grown && previous.stable.length <= block.stable.length ? previous.stable.length : 0
  const [shown, wanted] = [previous ? tokensFrom(previous, settled) : [], tokensFrom(block, settled)]
  let same = 0
  while (same < shown.length && sameToken(shown[same], wanted[same])) same++
  for (let surplus = shown.length - same; surplus > 0; surplus--) code.lastChild?.remove()
  for (const token of wanted.slice(same)) code.append(createTokenSpan(token))
}

function createCode(element: HTMLElement) {
  const pre = document.createElement("pre")
  pre.className = CODE_CLASS
  element.replaceChildren(pre)
  ensureCodeWrapper(pre)
  return pre.appendChild(document.createElement("code"))
}

function applyCodeMetadata(wrapper: HTMLElement | null, language: string | undefined) {
  const named = language === "text" ? undefined : language
  for (const [name, value] of Object.entries({ "data-language": named, "data-code-kind": named && codeKind(named) })) {
    if (value) wrapper?.setAttribute(name, value)
    else wrapper?.removeAttribute(name)
  }
}

/** Prose has a paragraph to a line, and is wrapped. */
const codeKind = (language: string) =>
  /^(latex|tex|bibtex|bib|markdown|md|typst)$/i.test(language) ? "prose" : undefined

const tokensFrom = (block: CodeBlock, start: number) => [...block.stable.slice(start), ...block.unstable]

const sameToken = (one?: HighlightToken, other?: HighlightToken) => one?.[0] === other?.[0] && one?.[1] === other?.[1]

function createTokenSpan([text, style]: HighlightToken) {
  const span = document.createElement("span")
  span.textContent = text
  if (style) span.setAttribute("style", style)
  return span
}
