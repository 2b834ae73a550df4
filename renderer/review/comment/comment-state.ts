// Holds which lines of a view are selected, and which comment is being written, edited or shown.

import { batch, createSignal } from "solid-js"
import type { Quote } from "#renderer/review/comment/quote.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

type Range = SelectedLineRange | null

export type LineCommentState = ReturnType<typeof createLineCommentState>

/** Lets an owner keep the selection beyond the life of the view. */
export interface SelectionStore {
  selected: () => Range | undefined
  setSelected: (range: Range) => void
}

export type Writing = ReturnType<typeof createWriting>

/** The text in the editor, and whether it is a new comment on lines or an edit of a saved one. */
export function createWriting() {
  const [draft, setDraft] = createSignal("")
  const [editing, setEditing] = createSignal<string | null>(null)
  const [commenting, setCommenting] = createSignal<Range>(null, { equals: equalSelectedLines })
  /** The lines of the new comment as they were when the user began to write. */
  const [quote, setQuote] = createSignal<Quote>()
  return { draft, setDraft, editing, setEditing, commenting, setCommenting, quote, setQuote }
}

export function createLineCommentState(
  store: SelectionStore = createSelectionStore(),
  { draft, setDraft, editing, setEditing, commenting, setCommenting, quote, setQuote }: Writing = createWriting()
) {
  const [opened, setOpened] = createSignal<string | null>(null)
  /** Counts the requests for the editor, each of which focuses it. */
  const [calls, setCalls] = createSignal(0)
  const select = (range: Range) => store.setSelected(range && { ...range })

  /** At most one editor is open: that of a new comment on `range`, or that of the saved comment `id`. */
  function write(text: string, { range = null, id = null }: { range?: Range; id?: string | null }) {
    batch(() => {
      setDraft(text)
      setEditing(id)
      setCommenting(range && { ...range })
    })
  }

  function call() {
    setCalls((count) => count + 1)
  }

  function open(id: string | null, range: Range) {
    batch(() => {
      setOpened(id)
      select(range)
    })
  }

  return {
    draft,
    setDraft: (text: string) => void setDraft(text),
    editing,
    calls,
    opened,
    commenting,
    quote,
    selected: () => store.selected() ?? null,
    select,
    openComment: open,
    toggleComment: (id: string, range: SelectedLineRange) => open(opened() === id ? null : id, range),
    /** Opens the draft. If it was open for other lines, it moves here and keeps its text. */
    openDraft: (range: SelectedLineRange, quote: Quote) =>
      batch(() => {
        write(commenting() ? draft() : "", { range })
        setQuote(quote)
        open(null, range)
        call()
      }),
    openEditor: (id: string, range: SelectedLineRange, text: string) =>
      batch(() => {
        write(text, { id })
        open(null, range)
        call()
      }),
    /** Called when the draft's lines have moved in the file. */
    moveDraft: (range: SelectedLineRange) =>
      batch(() => {
        setCommenting({ ...range })
        if (store.selected()) select(range)
      }),
    cancelDraft: () => write("", {}),
    reset: () =>
      batch(() => {
        write("", {})
        open(null, null)
      })
  }
}

function createSelectionStore(): SelectionStore {
  const [selected, setSelected] = createSignal<Range>(null)
  return { selected, setSelected }
}
