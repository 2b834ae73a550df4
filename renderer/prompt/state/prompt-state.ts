// What the user is composing for one session or draft, and the operations on it.

import type { State } from "#renderer/kit/state.ts"
import type { PromptHistoryEntry } from "#renderer/prompt/history/entries.ts"
import {
  type ContextItemInput,
  isCommentItem,
  keyedItem,
  type PromptContextItem
} from "#renderer/prompt/state/items.ts"
import {
  arePromptsEqual,
  clonePromptParts,
  DEFAULT_PROMPT,
  type Prompt,
  type PromptMode,
  type PromptPart,
  textPart
} from "#renderer/prompt/state/parts.ts"
import type { ModelKey } from "#renderer/state/model/key.ts"

export interface PromptRecord {
  prompt: PromptPart[]
  /** Kept with the text: a command line that comes back must not go out as a message. */
  mode: PromptMode
  /** Unknown means at the end. */
  cursor?: number | undefined
  model?: PromptModel | undefined
  context: { items: PromptContextItem[] }
  /** What the arrow key has put an older prompt in place of. It lies here so that a crash can't lose it. */
  replaced?: PromptHistoryEntry | undefined
  /** Texts that another window has written over, until a page has put them into the history. */
  displaced?: PromptPart[][] | undefined
  /** The last send of which nobody knows whether it arrived. The same content goes again as the same message. */
  unconfirmed?: { checksum: string | undefined; messageID: string } | undefined
}

interface PromptModel extends ModelKey {
  /** Null when the user chose to have none. */
  variant?: string | null | undefined
}

type Update = State<PromptRecord>[1]

export interface PromptState {
  store: State<PromptRecord>
  /** `set` and `reset` put a new list here. */
  current: () => Prompt
  cursor: () => number | undefined
  dirty: () => boolean
  mode: () => PromptMode
  setMode: (mode: PromptMode) => void
  model: { current: () => PromptModel | undefined; set: (model: PromptModel | undefined) => void }
  context: ReturnType<typeof createContextActions> & { items: () => readonly PromptContextItem[] }
  set: (prompt: Prompt, cursor?: number) => void
  /** The model and the context items stay. */
  reset: () => void
  /** This same state, for work that goes on after the page has moved to another session. */
  capture: () => PromptState
}

export const promptStore = (
  seed: { prompt?: string | undefined; model?: PromptModel | undefined } = {}
): PromptRecord => ({
  prompt: [textPart(seed.prompt ?? "")],
  mode: "normal",
  ...(seed.prompt !== undefined && { cursor: seed.prompt.length }),
  ...(seed.model && { model: { ...seed.model } }),
  context: { items: [] }
})

/** `updateBeside` writes what is not the text: the model and the context items. */
export function createPromptStateValue(store: State<PromptRecord>, updateBeside = store[1]): PromptState {
  const [record, update] = store
  const state: PromptState = {
    store,
    current: () => record.prompt,
    cursor: () => record.cursor,
    dirty: () => !arePromptsEqual(record.prompt, DEFAULT_PROMPT),
    mode: () => record.mode,
    model: {
      current: () => record.model,
      set: (model) => updateBeside((draft) => (draft.model = model && { ...model }))
    },
    context: { items: () => record.context.items, ...createContextActions(updateBeside) },
    ...createPromptActions(update),
    capture: () => state
  }
  return state
}

function createPromptActions(update: Update) {
  function set(prompt: Prompt, cursor?: number) {
    const parts = clonePromptParts(prompt)
    update((draft) => {
      draft.prompt = parts
      if (cursor !== undefined) draft.cursor = cursor
    })
  }
  const setMode = (mode: PromptMode) => update((draft) => (draft.mode = mode))
  function reset() {
    set(DEFAULT_PROMPT, 0)
    setMode("normal")
  }
  return { set, setMode, reset }
}

function createContextActions(update: Update) {
  const edit = (next: (items: PromptContextItem[]) => PromptContextItem[]) =>
    update(({ context }) => (context.items = next(context.items)))
  const mirrors = (item: PromptContextItem, path: string, id: string) => item.path === path && item.commentID === id

  return {
    /** Lines of the same numbers may say something else by now, so the newer item counts. */
    add(input: ContextItemInput) {
      const item = keyedItem(input)
      const isSame = ({ key }: PromptContextItem) => key === item.key
      edit((items) => (items.some(isSame) ? items.map((known) => (isSame(known) ? item : known)) : [...items, item]))
    },
    remove: (key: string) => edit((items) => items.filter((item) => item.key !== key)),
    removeComment: (path: string, id: string) => edit((items) => items.filter((item) => !mirrors(item, path, id))),
    updateComment: (path: string, id: string, patch: Partial<ContextItemInput>) =>
      edit((items) => items.map((item) => (mirrors(item, path, id) ? keyedItem({ ...item, ...patch }) : item))),
    replaceComments: (comments: readonly ContextItemInput[]) =>
      edit((items) => [...items.filter((item) => !isCommentItem(item)), ...comments.map(keyedItem)])
  }
}
