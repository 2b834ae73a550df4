// Renders documents and slides from before 2007 as plain pages, of which only the text is read.

import { RAISED, splitCrossedOut, splitShifts } from "#common/document/text-marks.ts"
import { escapeHtml } from "#common/text/html.ts"
import { commentStyles } from "#renderer/content/artifact/office/comments.ts"
import { readOldOfficeFile } from "#renderer/content/artifact/worker/jobs.ts"

/**
 * Joins the body, text boxes, footnotes, endnotes and comments in this order, with a rule between
 * those that have text.
 */
export async function renderOldDocument(bytes: Uint8Array, signal: AbortSignal) {
  const { body, textBoxes, footnotes, endnotes, comments } = await readOldOfficeFile("word", bytes, signal)
  const parts = [body, textBoxes, footnotes, endnotes].filter((text) => text.trim())
  const notes = linesOf(comments).map((line) => `<p class="comment">${toMarkup(line)}</p>`)
  // Stays outside the joined list, so that no rule follows the styles.
  const styles = notes.length > 0 ? `<style>${commentStyles()}</style>` : ""
  return styles + [...parts.map(blocksOf), notes.join("")].filter(Boolean).join("<hr>")
}

/**
 * A slide with neither title nor text gives an empty string and is dropped, so no two rules meet.
 */
export async function renderOldSlides(bytes: Uint8Array, signal: AbortSignal) {
  const slides = await readOldOfficeFile("presentation", bytes, signal)
  const heading = (title: string) => (title ? `<h2>${escapeHtml(title)}</h2>` : "")
  const markup = slides.map(({ title, texts }) => heading(title) + texts.map(blocksOf).join(""))
  return markup.filter(Boolean).join("<hr>")
}

/**
 * Splits by crossed-out text first and by shifts within each piece, so `s` encloses `sup` and
 * `sub`. Text is escaped last, in the innermost pieces, which keeps the tags intact.
 */
const toMarkup = (line: string) =>
  splitCrossedOut(line)
    .map(({ text, isCrossedOut }) => (isCrossedOut ? `<s>${shiftsToMarkup(text)}</s>` : shiftsToMarkup(text)))
    .join("")

const shiftsToMarkup = (piece: string) =>
  splitShifts(piece)
    .map(({ sign, text }) => {
      // A piece without a sign stays plain.
      const tag = sign && (sign === RAISED ? "sup" : "sub")
      return tag ? `<${tag}>${escapeHtml(text)}</${tag}>` : escapeHtml(text)
    })
    .join("")

/**
 * Lines are tested but not trimmed, because `blocksOf` needs the final tab. A row of nothing but
 * tabs is dropped.
 */
const linesOf = (text: string) => text.split("\n").filter((line) => line.trim())

/** Consecutive lines that end in a tab are the rows of a table. */
function blocksOf(text: string) {
  // The final tab only marks a row: "a", tab, "b", tab gives two cells, where splitting the whole
  // line would give an empty third.
  const rows = linesOf(text).map((line) =>
    line.endsWith("\t")
      ? `<tr>${line
          .slice(0, -1)
          .split("\t")
          .map((cell) => `<td>${toMarkup(cell)}</td>`)
          .join("")}</tr>`
      : `<p>${toMarkup(line)}</p>`
  )
  // Two rows, a paragraph and a row become two tables around the paragraph. Cell text is escaped,
  // so it can't end a row early.
  return rows.join("").replace(/(?:<tr>.*?<\/tr>)+/g, "<table>$&</table>")
}
