import { createSignal, onCleanup } from "solid-js"
import type { KnowledgeSnippet } from "#common/cloud/knowledge.ts"
import type { OpenPdf } from "#renderer/content/pdf/document.ts"
import { writeClipboard } from "#renderer/kit/clipboard.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { claimFocus } from "#renderer/kit/late-focus.ts"
import { createState } from "#renderer/kit/state.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { describeItem, type KnowledgeDetailItem, referenceTo } from "#renderer/knowledge/detail/item.ts"
import { citation, missingParts } from "#renderer/knowledge/paper/citation.ts"
import { matchesIn } from "#renderer/knowledge/paper/markup.ts"
import { sendRequest } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type KnowledgeDetailController = ReturnType<typeof createKnowledgeDetail>

interface DetailState {
  /** Undefined until it is loaded. */
  text: { content: string; truncated: boolean } | undefined
  reading: boolean
  /** Whether the last attempt to load the text failed. */
  unavailable: boolean
  opening: boolean
  viewing: boolean
  /** The page at which the PDF opens. */
  page: number
  /** Marked in the PDF. */
  phrases: readonly string[]
  /** In percent. */
  zoom: number
  notice: undefined | "sent" | "sendFailed" | PreviewFailure | "copied" | "copiedInPart" | "copyFailed"
}

type PreviewFailure = "previewFailed" | "previewNotPdf" | "previewUnreadable"

const INITIAL: DetailState = {
  text: undefined,
  reading: false,
  unavailable: false,
  opening: false,
  viewing: false,
  page: 1,
  phrases: [],
  zoom: 100,
  notice: undefined
}

/** Belongs to one item: each item gets its own controller, so a late answer can't appear under another title. */
export function createKnowledgeDetail(
  bridge: Pick<KnowledgeBridge, "read" | "original">,
  item: KnowledgeDetailItem,
  onClose: () => void
) {
  const { work, original } = describeItem(item)
  const missing = missingParts(work)
  const [state, update] = createState(INITIAL)
  const set = (change: Partial<DetailState>) => update((draft) => Object.assign(draft, change))
  const [pdf, setPdf] = createSignal<OpenPdf>()
  const freshness = createFreshness()
  /** Whether the user has done nothing else since asking for what is shown. */
  let mayFocus = claimFocus()
  onCleanup(() => void pdf()?.close())

  async function loadText() {
    if (item.kind !== "doc" || state.reading) return
    const { kb, folder, page } = item.target
    const isWanted = freshness.capture()
    set({ reading: true, unavailable: false })
    const answer = await bridge.read(kb, item.doc.id, folder, page).catch(logFailure("read a document's text"))
    if (!isWanted()) return
    set({ reading: false, ...(answer?.ok ? { text: answer.value } : { unavailable: true }) })
  }

  /** Opens the original file where it contains the passage, or at its beginning. */
  async function preview(passage?: KnowledgeSnippet) {
    if (state.opening) return
    mayFocus = claimFocus()
    set({ page: passage?.page ?? 1, phrases: matchesIn(passage?.text ?? "") })
    if (pdf()) return set({ viewing: true, notice: undefined })
    const isWanted = freshness.capture()
    set({ opening: true, notice: undefined })
    const answer = await bridge.original(original).catch(logFailure("fetch a document's source"))
    const bytes = answer?.ok ? answer.value.pdf : undefined
    const opened = bytes && (await openPdf(bytes).catch(logFailure("open a document's PDF")))
    if (!isWanted()) return void opened?.close()
    if (opened) setPdf(opened)
    const failure = bytes ? "previewUnreadable" : answer?.ok ? "previewNotPdf" : "previewFailed"
    set({ opening: false, viewing: Boolean(opened), notice: opened ? undefined : failure })
  }

  function send() {
    const reference = referenceTo(item)
    const isAccepted = reference && sendRequest("quorvel:knowledge-reference", { reference }) === true
    set({ notice: isAccepted ? "sent" : "sendFailed" })
  }

  async function copy() {
    const isCopied = await writeClipboard(citation(work))
    set({ notice: isCopied ? (missing.length > 0 ? "copiedInPart" : "copied") : "copyFailed" })
  }

  const setZoom = (zoom: number) => set({ zoom })

  function goBack() {
    mayFocus = claimFocus()
    if (state.viewing) set({ viewing: false })
    else onClose()
  }

  return { state, mayFocus: () => mayFocus(), missing, pdf, loadText, preview, setZoom, send, copy, goBack }
}

const openPdf = async (bytes: Uint8Array) => (await import("#renderer/content/pdf/document.ts")).openPdf(bytes)
