// Writes the headings, comments, tracked changes and notes of a Word document into its text, and where pictures are. The
// signs are those of CriticMarkup and Markdown, which language models know.

import { writeComment } from "#common/document/comment.ts"
import { textIn } from "#common/document/office-text.ts"
import type { WordDocument } from "#common/document/word/word.ts"
import { child, children, type XmlElement } from "#common/document/xml.ts"

const NOTES = [
  { name: "footnote", prefix: "" },
  { name: "endnote", prefix: "e" }
]

export function textWithRemarks({ body, part }: WordDocument) {
  const lineOf = (element: XmlElement) => textIn(element, toMarkup).trim().replace(/\s+/g, " ")
  const comments = new Map(children(part("comments"), "comment").map((comment) => [comment.attributes["id"], comment]))
  const writtenComments = new Map<string | undefined, string>()
  const notes = NOTES.flatMap(({ name, prefix }) =>
    children(part(`${name}s`), name)
      // The others are the lines between text and notes.
      .filter(({ attributes }) => attributes["type"] === undefined)
      .map((note, index) => ({ note, key: `${name} ${note.attributes["id"]}`, label: `[^${prefix}${index + 1}]` }))
  )
  const labels = new Map(notes.map(({ key, label }) => [key, label]))

  const headings = headingStyles(part("styles"))

  function toMarkup(element: XmlElement, inner: () => string) {
    const { name, attributes, text } = element
    const { id } = attributes
    switch (name) {
      case "p": {
        const sign = headings.get(child(child(element, "pPr"), "pStyle")?.attributes["val"])
        const heading = sign && inner()
        return heading && `${sign} ${heading}\n`
      }
      case "blip":
      case "imagedata":
        return "[Picture]"
      case "ins":
      case "moveTo":
        return wrapChange("++", inner())
      case "del":
      case "moveFrom":
        return wrapChange("--", inner())
      case "delText":
        return text
      case "commentRangeStart":
        return comments.has(id) ? "{==" : ""
      case "commentRangeEnd":
        return comments.has(id) ? "==}" : ""
      case "commentReference": {
        const comment = comments.get(id)
        // A damaged file can refer to the same one any number of times.
        const text = writtenComments.get(id) ?? (comment && writeComment(comment.attributes["author"], lineOf(comment)))
        if (text) writtenComments.set(id, text)
        return text
      }
      case "footnoteReference":
      case "endnoteReference":
        return labels.get(`${name.replace("Reference", "")} ${id}`)
      default:
        return undefined
    }
  }

  const text = textIn(body, toMarkup)
    // Word splits a change wherever the format changes.
    .replaceAll("++}{++", "")
    .replaceAll("--}{--", "")
  return [text, ...notes.map(({ note, label }) => `${label}: ${lineOf(note)}`)].join("\n")
}

/** Returns the sign for the headings of each style. The identifiers of styles differ between languages, not their names. */
const headingStyles = (styles: XmlElement | undefined) =>
  new Map(
    children(styles, "style").flatMap((style) => {
      const level = /^heading ([1-6])$/i.exec(child(style, "name")?.attributes["val"] ?? "")?.[1]
      return level ? [[style.attributes["styleId"], "#".repeat(Number(level))] as const] : []
    })
  )

const wrapChange = (sign: string, text: string) => (text === "" ? "" : `{${sign}${text}${sign}}`)
