import { parseAsync, renderDocument } from "docx-preview"
import { commentStyles } from "#renderer/content/artifact/office/comments.ts"
import { replaceElements, rewriteParts, unpackOfficeFile } from "#renderer/content/artifact/office/package.ts"
import { createTextWriter, showFormulas } from "#renderer/content/artifact/office/word-text.ts"
import styles from "./pages.css?raw"

/** The document is laid out on the page's main thread. A thesis of 300 pages has about 5 MiB. */
const MAX_XML_BYTES = 16 * 1024 * 1024
const A4_WIDTH_PT = 595
const PIXELS_PER_POINT = 4 / 3

// An alternative chunk is a web page embedded in the document.
const options = {
  inWrapper: false,
  useBase64URL: true,
  renderAltChunks: false,
  renderComments: true,
  ignoreLastRenderedPageBreak: false
}

export async function renderWord(bytes: Uint8Array<ArrayBuffer>) {
  const parts = await unpackOfficeFile(bytes, MAX_XML_BYTES)
  // Word on the web adds numbers to the names.
  const readPart = (name: RegExp) => [...parts].find(([path]) => name.test(path))?.[1].text()
  const writeText = createTextWriter(
    await readPart(/^word\/numbering\d*\.xml$/),
    await readPart(/^word\/styles\d*\.xml$/)
  )
  const file = await rewriteParts(bytes, parts, /^word\/[^/]+\.xml$/, (xml) => writeText(withWholeText(xml)))
  // A document without a window loads nothing and runs no scripts.
  const { body } = document.implementation.createHTMLDocument()
  body.append(...(await renderDocument(await parseAsync(file, options), options)))
  showFormulas(body)
  showComments(body)
  spaceLines(body)
  for (const drawing of body.querySelectorAll("p div")) keepInParagraph(drawing)
  const widthPt = Number.parseFloat(body.querySelector("section")?.style.width ?? "") || A4_WIDTH_PT
  // Word's bullets are private-use characters of fonts that only Windows has.
  const markup = body.innerHTML.replaceAll("\uf0b7", "•").replaceAll("\uf0a7", "▪")
  return { markup, styles: styles + commentStyles(), pageWidth: widthPt * PIXELS_PER_POINT }
}

/** Unwraps elements that the library would skip together with their text. */
const withWholeText = (xml: string) =>
  replaceElements(xml, "w:ruby", (ruby) => {
    const base = ruby.slice(Math.max(0, ruby.indexOf("<w:rubyBase>")))
    return base.match(/<w:t(\s[^<>]*)?>[^<]*<\/w:t>/g)?.join("")
  })
    // These wrap the numbers of figures, text moved while changes were tracked, and filled-in form fields.
    .replace(/<\/?w:(fldSimple|moveTo|customXml|sdt|sdtContent)\b[^<>]*>/g, "")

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
