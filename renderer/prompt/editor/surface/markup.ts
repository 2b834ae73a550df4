// Prompt parts as the content of an editable element, and back.

import { withOffsets } from "#renderer/prompt/editor/prompt-editor-store.ts"
import { type AgentMention, type FileMention, type InlinePart, textPart } from "#renderer/prompt/state/parts.ts"
import { divideLongText } from "#renderer/review/markdown/screen/long-text.ts"

/** A run of text, a line break element or a mention, with the characters of the prompt that it stands for. */
interface Segment {
  node: Text | HTMLElement
  text: string
  start: number
  /** Where the run begins in its text node. Above 0 it follows a foothold. */
  from: number
}

export const DIRECTORY_MIME = "application/x-directory"

/**
 * Stands before every mention and is no part of the prompt. Without it Chromium has no place for the caret before a
 * mention that begins a line, and keys pressed there edit the line above.
 */
export const FOOTHOLD = "\u200b"

/** Each but the last ends in a line feed that another character follows. */
const LONG_PIECES = /[^]{1000,}?\n(?=[^\n])|[^]+/g

export function renderPromptInputV2Editor(element: HTMLElement, parts: readonly InlinePart[]) {
  const filled = parts.filter((part) => part.content)
  element.replaceChildren(...filled.flatMap(nodesOf))
  // A final line feed opens no line for the caret unless something follows it.
  if (filled.at(-1)?.content.endsWith("\n")) element.append(document.createElement("br"))
}

/** For the browser's editing commands, which take markup. */
export function markupOf(parts: readonly InlinePart[]) {
  const holder = document.createElement("div")
  holder.append(...parts.flatMap(nodesOf))
  return holder.innerHTML
}

export function parsePromptInputV2Editor(element: HTMLElement): InlinePart[] {
  const parts: InlinePart[] = []
  let [buffer, position] = ["", 0]
  const flush = () => buffer && parts.push(textPart(buffer))
  for (const { node, text, start } of readSegments(element)) {
    if (start > position) buffer += "\n"
    position = start + text.length
    if (!isMention(node)) {
      buffer += text
      continue
    }
    flush()
    buffer = ""
    parts.push(mentionOf(node))
  }
  if (parts.length === 0 && /^\n*$/.test(buffer)) return [textPart("")]
  flush()
  return withOffsets(parts)
}

/** Counts as the browser draws: blocks stand one line feed apart, and the last break of a block only holds it open. */
export function readSegments(root: HTMLElement) {
  const segments: Segment[] = []
  let position = 0
  let isBlockOpen = false

  function add(node: Segment["node"], text: string, from = 0) {
    if (!isBlockOpen && segments.length > 0) position++
    isBlockOpen = true
    segments.push({ node, text, start: position, from })
    position += text.length
  }

  function addText(node: Text) {
    let from = 0
    for (const run of node.data ? node.data.split(FOOTHOLD) : []) {
      add(node, run, from)
      from += run.length + 1
    }
  }

  function closeBlock() {
    const last = segments.at(-1)
    if (isBlockOpen && last?.text.endsWith("\n")) {
      last.text = last.text.slice(0, -1)
      position--
    }
    isBlockOpen = false
  }

  function visit(node: Node) {
    if (node instanceof Text) return addText(node)
    if (!(node instanceof HTMLElement)) return
    if (node.dataset["mention"]) return add(node, node.textContent)
    if (node.tagName === "BR") return add(node, "\n")
    const isBlock = node.tagName === "DIV" || node.tagName === "P"
    if (isBlock) closeBlock()
    node.childNodes.forEach(visit)
    if (isBlock) closeBlock()
  }

  root.childNodes.forEach(visit)
  closeBlock()
  return segments
}

/** Gives a mention its foothold back when an edit has parted the two. */
export function mendFootholds(element: HTMLElement) {
  for (const label of element.querySelectorAll("[data-mention]")) {
    if (!label.previousSibling?.nodeValue?.endsWith(FOOTHOLD)) label.before(FOOTHOLD)
  }
}

function nodesOf(part: InlinePart) {
  if (part.type === "text") return piecesOf(part.content)
  const label = Object.assign(document.createElement("span"), { contentEditable: "false", textContent: part.content })
  for (const [name, value] of Object.entries(attributesOf(part))) if (value) label.dataset[name] = value
  return [FOOTHOLD, label]
}

/** At each key the browser shapes all text between two elements anew, which takes half a second for a whole thesis. */
function piecesOf(text: string) {
  const pieces = text.match(LONG_PIECES) ?? [text]
  return pieces.flatMap((piece, index) =>
    index < pieces.length - 1
      ? [...divideLongText(piece.slice(0, -1)), document.createElement("br")]
      : divideLongText(piece)
  )
}

/** The label carries all of its part, so that undo brings a deleted mention back whole. */
function attributesOf(part: FileMention | AgentMention) {
  if (part.type === "agent") return { mention: "agent", name: part.name }
  const { path, mime, filename, url, selection, source } = part
  const mention = mime === DIRECTORY_MIME ? "reference" : "file"
  return { mention, path, mime, filename, url, selection: JSON.stringify(selection), source: JSON.stringify(source) }
}

const isMention = (node: Node): node is HTMLElement => node instanceof HTMLElement && Boolean(node.dataset["mention"])

function mentionOf({ dataset, textContent }: HTMLElement): FileMention | AgentMention {
  const { mention, name, path, mime, filename, url, selection, source } = dataset
  if (mention === "agent") return { ...textPart(textContent), type: "agent", name: name ?? textContent.slice(1) }
  return {
    ...textPart(textContent),
    type: "file",
    path: path ?? textContent.slice(1),
    ...(mime && { mime }),
    ...(filename && { filename }),
    ...(url && { url }),
    ...(selection && { selection: JSON.parse(selection) }),
    ...(source && { source: JSON.parse(source) })
  }
}
