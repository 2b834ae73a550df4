// Passes a file's cursor and undo history to its next editor. The history of the last edited file survives a crash.

import { historyField } from "@codemirror/commands"
import { EditorState, type StateEffect, Transaction } from "@codemirror/state"
import { ViewPlugin } from "@codemirror/view"
import { isRecord, parseJson } from "#common/json.ts"
import { undoHistory, type UndoState } from "#renderer/latex/editor/text/history.ts"
import { HISTORY_KEY } from "#renderer/latex/stored-texts.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { readLocal, removeLocal, writeLocal } from "#renderer/platform/storage/local.ts"

export interface ClosedEditor extends UndoState {
  cursor: number
  scroll?: StateEffect<unknown>
}

/** Debounced, because serialising a long paper takes some milliseconds, which would delay typing. */
const STORE_AFTER_MS = 1000
/** In characters. The rest of the storage is reserved for unsaved text. */
const MAX_STORED = 1_000_000
const FIELDS = { history: historyField }

const closedEditors = new Map<string, ClosedEditor>()
/** Files that this page has edited. For others, the stored history comes from an earlier page. */
const editedFiles = new Set<string>()

export const keepClosedEditor = (fileKey: string, editor: ClosedEditor) => void closedEditors.set(fileKey, editor)

/** Returns the state only once: two editors with the same history would undo a change twice. */
export function takeClosedEditor(fileKey: string) {
  const editor = closedEditors.get(fileKey) ?? (editedFiles.has(fileKey) ? undefined : readStored(fileKey))
  closedEditors.delete(fileKey)
  editedFiles.add(fileKey)
  return editor
}

export const storeHistory = (fileKey: string) =>
  ViewPlugin.define(({ state }) => {
    let timer: number | undefined
    function flush() {
      if (timer !== undefined) store()
    }
    function store() {
      clearTimeout(timer)
      timer = undefined
      const text = JSON.stringify(state.toJSON(FIELDS))
      if (text.length > MAX_STORED) removeLocal(HISTORY_KEY)
      else writeLocal(HISTORY_KEY, { fileKey, state: text })
    }
    addEventListener("pagehide", flush)
    return {
      update(update) {
        state = update.state
        if (!update.transactions.some(isUndoable)) return
        clearTimeout(timer)
        timer = setTimeout(store, STORE_AFTER_MS)
      },
      destroy() {
        removeEventListener("pagehide", flush)
        flush()
      }
    }
  })

const isUndoable = (transaction: Transaction) =>
  transaction.docChanged && transaction.annotation(Transaction.addToHistory) !== false

function readStored(fileKey: string): ClosedEditor | undefined {
  const stored = readLocal(HISTORY_KEY)
  if (!isRecord(stored) || stored["fileKey"] !== fileKey) return undefined
  try {
    const extensions = [undoHistory, EditorState.lineSeparator.of("\n")]
    const state = EditorState.fromJSON(parseJson(String(stored["state"])), { extensions }, FIELDS)
    return { text: state.doc, history: state.field(historyField), cursor: state.selection.main.head }
  } catch (error) {
    logFailure("read a stored undo history")(error)
    return undefined
  }
}
