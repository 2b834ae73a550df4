/*
 * Shows a live transcript in place of the page's main content, and restores that content once the
 * status is neither running nor pending. Each call rebuilds all rows from the preview, sorts them
 * by turn and matches them by key to the entries that are already shown. The state between calls
 * is kept in the DOM: the region is found by its id, the entries by their keys, and the hidden
 * content by a marker attribute.
 */
import type { Injected, ScholarPreview } from "#desktop/workbench/injected/contract.ts"

interface Row {
  key: string
  turn: number
  name: string
  content: string
  live: boolean
}

const ID = "quorvel-agent-live"
const HIDDEN = "data-quorvel-live-hidden"
const DEFAULT_TOP = 56
const MINIMUM_HEIGHT = 100

const draw: Injected<"scholar-preview"> = (preview) => {
  if (!isRoundtablePage(preview.conversation_id)) return
  if (preview.status !== "running" && preview.status !== "pending") return removePreview()

  const region = document.getElementById(ID) ?? createRegion()
  // Relies on the order in which `createRegion` appends the heading, the note and the transcript.
  const [heading, , transcript] = region.children
  const header = document.querySelector("header, [role=banner]")?.getBoundingClientRect()
  // Leaves at least 100 pixels for the region. With a viewport height of 800, a header ending at
  // 64 gives 64, one ending at 760 gives 700, and one scrolled out to -20 gives 0.
  const top = header ? Math.max(0, Math.min(header.bottom, innerHeight - MINIMUM_HEIGHT)) : DEFAULT_TOP
  region.style.top = `${top}px`
  setText(heading, preview.topic || "学者分身问答")
  hideMain()
  if (transcript) updateTranscript(transcript, rowsOf(preview))
}
export default draw

function isRoundtablePage(conversationID: string) {
  const shown = new URLSearchParams(location.search).get("c")
  const isPage = location.pathname === "/scholar/roundtable" || location.pathname === `/chat/${conversationID}`
  return isPage && (shown === null || shown === conversationID)
}

function removePreview() {
  document.getElementById(ID)?.remove()
  for (const element of document.querySelectorAll<HTMLElement>(`[${HIDDEN}]`)) {
    element.hidden = false
    element.removeAttribute(HIDDEN)
  }
}

function createRegion() {
  const region = Object.assign(createElement("section"), { id: ID, role: "region", ariaLabel: "Agent 实时学者讨论" })
  const note = createElement("p", "note")
  note.textContent = "AI 分身讨论 · 主 Agent 正在执行 · 发言不代表本人观点"
  const transcript = createElement("div")
  transcript.role = "list"
  region.append(createElement("h2"), note, transcript)
  const main = document.querySelector("main")
  if (main) main.before(region)
  else document.body.append(region)
  return region
}

/** Called for each update, because the page can show its content again. */
function hideMain() {
  const main = document.querySelector("main")
  // Content that the page hid itself gets no marker, so `removePreview` doesn't reveal it.
  if (!main || main.hidden) return
  main.hidden = true
  main.setAttribute(HIDDEN, "")
}

function rowsOf({ speakers, interjections, answer }: ScholarPreview): Row[] {
  // Without speakers, the answer becomes the only speaker row, with the key "speaker:0". Keys
  // depend on the turn and not on the text, so a growing speech keeps its entry. This needs a
  // different turn for each speaker.
  const singleAnswer = { turn: 0, name: "学者 AI 分身", content: answer, live: true }
  const speakerRows = speakers.length > 0 ? speakers : [singleAnswer]
  const userTurns = interjections.map(({ message_id, text, before_turn }) => ({
    key: `user:${message_id}`,
    turn: before_turn,
    name: "你插话",
    content: text,
    live: false
  }))
  // The user's interjections come before the turn with the same number, because the sort is stable.
  return [...userTurns, ...speakerRows.map((row) => ({ ...row, key: `speaker:${row.turn}` }))].sort(
    (a, b) => a.turn - b.turn
  )
}

/**
 * Updates the list with each new word. Unchanged elements are kept, because the user may have selected text in them.
 */
function updateTranscript(transcript: Element, rows: Row[]) {
  const known = new Map([...transcript.children].map((entry) => [entry.getAttribute("data-key"), entry]))
  const entries = rows.map((row) => fill(known.get(row.key) ?? createEntry(row.key), row))
  const isInOrder = entries.every((entry, index) => transcript.children[index] === entry)
  // The count matters too: if the entries are A and B but the list holds A, B and C, the order
  // check passes and C would stay.
  if (!isInOrder || transcript.childElementCount !== entries.length) transcript.replaceChildren(...entries)
}

function createEntry(key: string) {
  const entry = createElement("div")
  entry.role = "listitem"
  entry.dataset["key"] = key
  entry.append(createElement("div", "name"), createElement("div", "speech"))
  return entry
}

function fill(entry: Element, { name, content, live }: Row) {
  const [speaker, speech] = entry.children
  setText(speaker, name)
  setText(speech, content || "正在整理观点…")
  entry.toggleAttribute("data-live", live)
  entry.ariaLabel = `${name}${live ? "正在发言" : "发言"}`
  return entry
}

function setText(element: Element | undefined, text: string) {
  // Assigning even the same text would replace the text node and lose a selection in it.
  if (element && element.textContent !== text) element.textContent = text
}

function createElement(tag: string, part?: string) {
  const created = document.createElement(tag)
  if (part) created.dataset["part"] = part
  return created
}
