// Builds code blocks, and updates those that are still growing.

import { CODE_CLASS } from "#renderer/content/markdown/html.ts"
import { type HighlightToken, toPlainTokens } from "#renderer/content/markdown/protocol.ts"
import type { CodeBlock } from "#renderer/content/markdown/render/block.ts"
import { cutLongText } from "#renderer/content/markdown/screen/long-text.ts"

const PIECE_LINES = 50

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

export function divideCode(code: Element) {
  const tokens = [...code.childNodes].flatMap((node) =>
    node instanceof Text ? toPlainTokens(node.data).flatMap(cutLongToken).map(createToken) : node
  )
  code.replaceChildren()
  appendInPieces(code, tokens)
}

/** `previous` is the code that the element shows. Spans that are still right are kept. */
export function updateCodeBlock(element: HTMLElement, block: CodeBlock, previous: CodeBlock | undefined) {
  const code = (previous && element.querySelector("code")) ?? createCode(element)
  if (block.language !== previous?.language) {
    code.className = `language-${block.language}`
    applyCodeMetadata(element.querySelector("div"), block.language)
  }
  const isExtended = previous?.key === block.key && previous.generation === block.generation
  const settledCount = isExtended && previous.stable.length <= block.stable.length ? previous.stable.length : 0
  const shownTokens = previous ? tokensFrom(previous, settledCount) : []
  const newTokens = tokensFrom(block, settledCount)
  let sameCount = 0
  while (sameCount < shownTokens.length && sameToken(shownTokens[sameCount], newTokens[sameCount])) sameCount++
  for (let surplus = shownTokens.length - sameCount; surplus > 0; surplus--) removeLastToken(code)
  appendInPieces(code, newTokens.slice(sameCount).map(createToken))
}

/**
 * Appends tokens in pieces of some fifty lines, each a block element. A change makes the browser lay out the whole
 * block around it, which would otherwise be all of the code for every new word.
 */
function appendInPieces(code: Element, tokens: Iterable<Node>) {
  let piece = code.lastElementChild
  let lines = piece ? countLineBreaks(piece) : 0
  for (const token of tokens) {
    if (!piece || (lines >= PIECE_LINES && piece.lastChild?.textContent?.endsWith("\n"))) {
      piece?.setAttribute("style", `contain-intrinsic-size: ${widthOfLines(piece.textContent)} ${PIECE_LINES}lh`)
      piece = code.appendChild(document.createElement("span"))
      lines = 0
    }
    piece.append(token)
    lines += countLineBreaks(token)
  }
}

/**
 * Returns the width that the browser reserves for a piece that it doesn't draw. It is exact in a monospaced font, where
 * a letter is as wide as "0" and a Chinese character as wide as it is high. In other fonts it is corrected once the
 * piece is drawn.
 */
function widthOfLines(text: string) {
  let [letters, wideLetters] = [0, 0]
  for (const line of text.replaceAll("\t", "    ").split("\n")) {
    const wideInLine = line.match(/[\u2e80-\ud7ff\uf900-\uff60]/g)?.length ?? 0
    const lettersInLine = line.length - wideInLine
    if (lettersInLine * 0.6 + wideInLine > letters * 0.6 + wideLetters)
      [letters, wideLetters] = [lettersInLine, wideInLine]
  }
  return `calc(${letters}ch + ${wideLetters}em)`
}

const countLineBreaks = ({ textContent }: Node) => (textContent ?? "").split("\n").length - 1

function removeLastToken(code: Element) {
  const piece = code.lastElementChild
  piece?.lastChild?.remove()
  if (!piece?.hasChildNodes()) piece?.remove()
}

function createCode(element: HTMLElement) {
  const pre = document.createElement("pre")
  pre.className = CODE_CLASS
  element.replaceChildren(pre)
  ensureCodeWrapper(pre)
  return pre.appendChild(document.createElement("code"))
}

function applyCodeMetadata(wrapper: HTMLElement | null, language: string | undefined) {
  const knownLanguage = language === "text" ? undefined : language
  for (const [name, value] of Object.entries({
    "data-language": knownLanguage,
    "data-code-kind": knownLanguage && codeKind(knownLanguage)
  })) {
    if (value) wrapper?.setAttribute(name, value)
    else wrapper?.removeAttribute(name)
  }
}

/** Prose has one paragraph per line, and is wrapped. */
const codeKind = (language: string) =>
  /^(latex|tex|bibtex|bib|markdown|md|typst)$/i.test(language) ? "prose" : undefined

const tokensFrom = (block: CodeBlock, start: number) =>
  [...block.stable.slice(start), ...block.unstable].flatMap(cutLongToken)

/** Cuts the long lines of minified code or data. An empty token stands for a `wbr` between two pieces. */
const cutLongToken = ([text, style]: HighlightToken) =>
  cutLongText(text).flatMap((text, index): HighlightToken[] => [
    ...(index > 0 ? [["", ""] as const] : []),
    [text, style]
  ])

const sameToken = (one?: HighlightToken, other?: HighlightToken) => one?.[0] === other?.[0] && one?.[1] === other?.[1]

/** Only colored text gets an element, as each costs time whenever the code is shown. */
function createToken([text, style]: HighlightToken) {
  if (!text) return document.createElement("wbr")
  if (!style) return document.createTextNode(text)
  const span = document.createElement("span")
  span.textContent = text
  span.setAttribute("style", style)
  return span
}
