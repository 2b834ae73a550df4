// The text that the user is writing for a session or draft, and the operations on it.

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
  /** Stored with the text, so that a restored shell command isn't sent as a message. */
  mode: PromptMode
  /** Whether the shell command began with "！", with which messages start as well. Chinese words still make it one. */
  mayBeMessage?: boolean | undefined
  /** Undefined means the end of the text. */
  cursor?: number | undefined
  model?: PromptModel | undefined
  context: { items: PromptContextItem[] }
  /** The text that the arrow keys have replaced by an older prompt. Stored here to survive a crash. */
  replaced?: PromptHistoryEntry | undefined
  /** Texts that another window has overwritten, until a page has moved them to the history. */
  displaced?: PromptPart[][] | undefined
  /** The last attempt whose outcome is unknown. Sending the same content again uses the same message id. */
  unconfirmed?: { checksum: string | undefined; messageID: string } | undefined
}

interface PromptModel extends ModelKey {
  /** Null if the user has chosen no variant. */
  variant?: string | null | undefined
}

type Update = (change: (draft: PromptRecord) => void) => void

export interface PromptState {
  /** Everything that is stored of the prompt. */
  record: Readonly<PromptRecord>
  update: Update
  /** `set` and `reset` replace this list. */
  current: () => Prompt
  cursor: () => number | undefined
  dirty: () => boolean
  mode: () => PromptMode
  setMode: (mode: PromptMode) => void
  model: { current: () => PromptModel | undefined; set: (model: PromptModel | undefined) => void }
  context: ReturnType<typeof createContextActions> & { items: () => readonly PromptContextItem[] }
  set: (prompt: Prompt, cursor?: number) => void
  /** Keeps the model and the context items. */
  reset: () => void
  /** Returns this same state, for work that continues after the page has changed to another session. */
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

/** `updateExceptText` changes everything except the text: the model and the context items. */
export function createPromptStateValue(
  [record, update]: State<PromptRecord>,
  updateExceptText: Update = update
): PromptState {
  const state: PromptState = {
    record,
    update,
    current: () => record.prompt,
    cursor: () => record.cursor,
    dirty: () => !arePromptsEqual(record.prompt, DEFAULT_PROMPT),
    mode: () => record.mode,
    model: {
      current: () => record.model,
      set: (model) => updateExceptText((draft) => (draft.model = model && { ...model }))
    },
    context: { items: () => record.context.items, ...createContextActions(updateExceptText) },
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
  const setMode = (mode: PromptMode) => update((draft) => Object.assign(draft, { mode, mayBeMessage: undefined }))
  function reset() {
    set(DEFAULT_PROMPT, 0)
    setMode("normal")
  }
  return { set, setMode, reset }
}

function createContextActions(update: Update) {
  const edit = (next: (items: PromptContextItem[]) => PromptContextItem[]) =>
    update(({ context }) => (context.items = next(context.items)))
  const belongsToComment = (item: PromptContextItem, path: string, id: string) =>
    item.path === path && item.commentID === id

  return {
    /** Replaces an item with the same key, because its lines may contain different text by now. */
    add(input: ContextItemInput) {
      const item = keyedItem(input)
      const isSame = ({ key }: PromptContextItem) => key === item.key
      edit((items) => (items.some(isSame) ? items.map((known) => (isSame(known) ? item : known)) : [...items, item]))
    },
    remove: (key: string) => edit((items) => items.filter((item) => item.key !== key)),
    removeComment: (path: string, id: string) =>
      edit((items) => items.filter((item) => !belongsToComment(item, path, id))),
    updateComment: (path: string, id: string, patch: Partial<ContextItemInput>) =>
      edit((items) =>
        items.map((item) => (belongsToComment(item, path, id) ? keyedItem({ ...item, ...patch }) : item))
      ),
    replaceComments: (comments: readonly ContextItemInput[]) =>
      edit((items) => [...items.filter((item) => !isCommentItem(item)), ...comments.map(keyedItem)])
  }
}
