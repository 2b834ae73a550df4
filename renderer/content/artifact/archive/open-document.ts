import { escapeHtml } from "#common/text/html.ts"
import type { Archive } from "#renderer/content/artifact/archive/zip.ts"

/** Returns the text and its structure as HTML, without styles and pictures. */
export async function renderOpenDocument(archive: Archive) {
  const body = (await archive.readXML("content.xml")).querySelector("body")
  if (!body) throw new Error("document")
  return render(body)
}

const tags = new Map(
  Object.entries({
    p: "p",
    h: "h2",
    list: "ul",
    "list-item": "li",
    table: "table",
    "table-row": "tr",
    "table-cell": "td",
    page: "section",
    span: "span",
    "note-citation": "sup"
  })
)

/** Leaves out what a printed page doesn't show: comments, and text deleted while changes were tracked. */
const UNPRINTED = ["tracked-changes", "annotation"]

function render(node: Node): string {
  if (node instanceof Text) return escapeHtml(node.data)
  if (!(node instanceof Element) || UNPRINTED.includes(node.localName)) return ""
  if (node.localName === "line-break") return "<br>"
  if (node.localName === "s" || node.localName === "tab") return " "
  // Notes have no paragraph of their own, because it would end the surrounding paragraph.
  if (node.localName === "note-body") return `<small> (${escapeHtml(node.textContent)})</small>`
  const inner = Array.from(node.childNodes, render).join("")
  const tag = tags.get(node.localName)
  return tag ? `<${tag}>${inner}</${tag}>` : inner
}
