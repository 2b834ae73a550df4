// Holds which lines of a view are selected, and which comment is being written, edited or shown.

import { batch, createSignal } from "solid-js"
import type { Quote } from "#renderer/content/comment/quote.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

type Range = SelectedLineRange | null

export type LineCommentState = ReturnType<typeof createLineCommentState>

/** Lets an owner keep the selection beyond the life of the view. */
export interface SelectionStore {
  selected: () => Range | undefined
  setSelected: (range: Range) => void
}

/** The open editor: that of a new comment on the lines `commenting`, or that of the saved comment `editing`. */
export interface Writing {
  draft: string
  editing: string | null
  commenting: Range
  /** The lines of the new comment as they were when the user began to write. */
  quote: Quote | null
}

/** Lets an owner keep what the user writes beyond the life of the view. */
interface WritingStore {
  /** Undefined while no editor is open. */
  writing: () => Writing | undefined
  /** Changes the open editor or opens one. Without a change, closes it. */
  write: (change?: Partial<Writing>) => void
}

export const NOTHING_WRITTEN: Writing = { draft: "", editing: null, commenting: null, quote: null }

export function createLineCommentState(
  store: SelectionStore = createSelectionStore(),
  { writing, write }: WritingStore = createWritingStore()
) {
  const [opened, setOpened] = createSignal<string | null>(null)
  /** Counts the requests for the editor, each of which focuses it. */
  const [focusRequests, setFocusRequests] = createSignal(0)
  const [focused, setFocused] = createSignal(false)
  const select = (range: Range) => store.setSelected(range && { ...range })

  function requestFocus() {
    setFocusRequests((count) => count + 1)
  }

  function open(id: string | null, range: Range) {
    batch(() => {
      setOpened(id)
      select(range)
    })
  }

  const draft = () => writing()?.draft ?? ""
  const commenting = () => writing()?.commenting ?? null

  return {
    draft,
    setDraft: (draft: string) => write({ draft }),
    editing: () => writing()?.editing ?? null,
    focusRequests,
    /** Whether the editor has the keyboard focus, also while another window is in front. */
    focused,
    setFocused: (isFocused: boolean) => void setFocused(isFocused),
    opened,
    commenting,
    quote: () => writing()?.quote ?? undefined,
    selected: () => store.selected() ?? null,
    select,
    openComment: open,
    toggleComment: (id: string, range: SelectedLineRange) => open(opened() === id ? null : id, range),
    /** Opens the draft. If it was open for other lines, it moves here and keeps its text. */
    openDraft: (range: SelectedLineRange, quote: Quote) =>
      batch(() => {
        write({ draft: commenting() ? draft() : "", editing: null, commenting: { ...range }, quote })
        open(null, range)
        requestFocus()
      }),
    openEditor: (id: string, range: SelectedLineRange, text: string) =>
      batch(() => {
        write({ draft: text, editing: id, commenting: null, quote: null })
        open(null, range)
        requestFocus()
      }),
    /** Called when the draft's lines have moved in the file. */
    moveDraft: (range: SelectedLineRange) =>
      batch(() => {
        write({ commenting: { ...range } })
        if (store.selected()) select(range)
      }),
    cancelDraft: () => write(),
    reset: () =>
      batch(() => {
        write()
        open(null, null)
      })
  }
}

function createSelectionStore(): SelectionStore {
  const [selected, setSelected] = createSignal<Range>(null)
  return { selected, setSelected }
}

function createWritingStore(): WritingStore {
  const [writing, setWriting] = createSignal<Writing>()
  const write = (change?: Partial<Writing>) =>
    void setWriting((known) => change && { ...NOTHING_WRITTEN, ...known, ...change })
  return { writing, write }
}
