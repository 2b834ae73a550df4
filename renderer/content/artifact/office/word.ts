import { parseAsync, renderDocument } from "docx-preview"
import { commentStyles } from "#renderer/content/artifact/office/comments.ts"
import { unpackMarkup } from "#renderer/content/artifact/office/packed-markup.ts"
import { completeWordFile } from "#renderer/content/artifact/worker/jobs.ts"
import styles from "./pages.css?raw"

const A4_WIDTH_PT = 595
const PIXELS_PER_POINT = 4 / 3

// An alternative chunk is a web page embedded in the document.
const options = {
  inWrapper: false,
  useBase64URL: true,
  renderAltChunks: false,
  renderComments: true,
  renderChanges: true,
  ignoreLastRenderedPageBreak: false
}

export async function renderWord(bytes: Uint8Array, signal: AbortSignal) {
  const file = await completeWordFile(bytes, signal)
  // A document without a window loads nothing and runs no scripts.
  const { body } = document.implementation.createHTMLDocument()
  body.append(...(await renderDocument(await parseAsync(file, options), options)))
  unpackMarkup(body)
  showComments(body)
  spaceLines(body)
  for (const drawing of body.querySelectorAll("p div")) keepInParagraph(drawing)
  const widthPt = Number.parseFloat(body.querySelector("section")?.style.width ?? "") || A4_WIDTH_PT
  // Word's bullets are private-use characters of fonts that only Windows has.
  const markup = body.innerHTML.replaceAll("\uf0b7", "•").replaceAll("\uf0a7", "▪")
  return { markup, styles: styles + commentStyles(), pageWidth: widthPt * PIXELS_PER_POINT }
}

/** Puts comments below their paragraphs, numbered like their marks in the text. The library shows them on hover. */
function showComments(body: Element) {
  // The library also registers their places in this page's highlights, which would keep the whole document in memory.
  CSS.highlights.delete("docx-comments")
  const marks = [...body.querySelectorAll(".docx-comment-ref")]
  // In reverse, as each comment is inserted right below its paragraph.
  for (const [index, mark] of [...marks.entries()].reverse()) {
    const comment = mark.nextElementSibling!
    const author = comment.firstElementChild!
    mark.className = "comment-number"
    mark.textContent = String(index + 1)
    comment.className = "comment"
    comment.querySelector(".docx-comment-date")?.remove()
    author.className = "comment-author"
    author.prepend(mark.cloneNode(true))
    mark.closest("p")?.after(comment)
  }
}

/** Word's line spacing is a multiple of the font's line height, CSS's a multiple of the font size. */
function spaceLines(body: Element) {
  const isChinese = [...body.querySelectorAll("article")].some(({ textContent }) => /\p{Script=Han}/u.test(textContent))
  const scaleLineHeights = (css: string) =>
    css.replace(/(?<=line-height: )[\d.]+(?=;)/g, (lines) => String(Number(lines) * (isChinese ? 1.3 : 1.15)))
  for (const sheet of body.querySelectorAll("style")) sheet.textContent = scaleLineHeights(sheet.textContent)
  for (const { style } of body.querySelectorAll<HTMLElement>("p[style]"))
    style.cssText = scaleLineHeights(style.cssText)
}

/** Turns a `div` into a `span`: when the markup is parsed again, a `div` would end the paragraph that aligns it. */
function keepInParagraph(drawing: Element) {
  const span = drawing.ownerDocument.createElement("span")
  span.style.cssText = `display: block; ${drawing.getAttribute("style") ?? ""}`
  span.append(...drawing.childNodes)
  drawing.replaceWith(span)
}
