// The user's comments on lines of files, until they are sent with a prompt.

import { batch, createMemo, createSignal } from "solid-js"
import { sameItems } from "#renderer/kit/same-items.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { snapshot } from "#renderer/kit/state.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { type SessionLocation, useSessionState } from "#renderer/state/directory/session-cache.ts"
import type { LineAnchor } from "#renderer/state/file/anchor.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"
import { legacyKey } from "#renderer/state/layout/session/prune.ts"

interface CommentRecord {
  id: string
  time: number
  file: string
  /** The position of the lines when the comment was written. */
  selection: SelectedLineRange
  /**
   * Used to find the lines after the file has changed. Comments of earlier versions have none, and keep their line
   * numbers.
   */
  anchor?: LineAnchor | undefined
  comment: string
}

type CommentInput = Omit<CommentRecord, "id" | "time"> & Partial<CommentRecord>
type CommentFocus = Pick<CommentRecord, "file" | "id">

export const { provider: CommentsProvider, use: useComments } = createSimpleContext({
  name: "Comments",
  init: createComments,
  gate: false
})

function createComments() {
  const session = useSessionState(createCommentSession)
  return {
    ready: () => session().ready(),
    list: (file: string) => session().list(file),
    all: () => session().all(),
    add: (input: CommentInput) => session().add(input),
    remove: (file: string, id: string) => session().remove(file, id),
    update: (file: string, id: string, comment: string) => session().update(file, id, comment),
    replace: (comments: readonly CommentRecord[]) => session().replace(comments),
    /** Returns the comments of the current session, for work that continues after another session was opened. */
    capture: () => session(),
    /** The comment to which the views should scroll. */
    focus: () => session().focus(),
    setFocus: (focus: CommentFocus | null) => void session().setFocus(focus),
    clearFocus: () => void session().setFocus(null),
    /** The comment that the user has opened from the prompt. */
    active: () => session().active(),
    setActive: (active: CommentFocus | null) => void session().setActive(active)
  }
}

type ByFile = Record<string, CommentRecord[] | undefined>

function createCommentSession({ scope, directory, sessionID }: SessionLocation) {
  const legacy = [legacyKey(base64Encode(directory), "comments", sessionID)]
  const [stored, change, ready] = persisted<{ comments: ByFile }>(
    Persist.shared(Persist.serverScoped(scope, directory, sessionID, "comments", legacy)),
    { comments: {} }
  )
  const [focus, setFocus] = createSignal<CommentFocus | null>(null)
  const [active, setActive] = createSignal<CommentFocus | null>(null)
  const all = createMemo(() => Object.values(stored.comments).flatMap((list) => list ?? []), [], { equals: sameItems })

  function changeComments(file: string, next: (list: readonly CommentRecord[]) => CommentRecord[]) {
    change(({ comments }) => {
      const list = next(listOf(comments, file))
      comments[file] = list.length > 0 ? list : undefined
    })
  }

  function add(input: CommentInput) {
    const record = { id: crypto.randomUUID(), time: Date.now(), ...input, selection: { ...input.selection } }
    batch(() => {
      changeComments(record.file, (list) => [...list, snapshot(record)])
      setFocus({ file: record.file, id: record.id })
    })
    return record
  }

  function remove(file: string, id: string) {
    batch(() => {
      changeComments(file, (list) => list.filter((record) => record.id !== id))
      setFocus((focus) => (focus?.file === file && focus.id === id ? null : focus))
    })
  }

  function update(file: string, id: string, comment: string) {
    changeComments(file, (list) => list.map((record) => (record.id === id ? { ...snapshot(record), comment } : record)))
  }

  function replace(records: readonly CommentRecord[]) {
    const byFile = Object.fromEntries(Map.groupBy(records.map(snapshot), (record) => record.file))
    batch(() => {
      change((draft) => (draft.comments = snapshot(byFile)))
      setFocus(null)
      setActive(null)
    })
  }

  const list = (file: string) => listOf(stored.comments, file)
  return { ready, list, all, add, remove, update, replace, focus, setFocus, active, setActive }
}

/** Checks for an array, because a file may be called "constructor", which is a property of every object. */
function listOf(comments: ByFile, file: string): readonly CommentRecord[] {
  const list = comments[file]
  return Array.isArray(list) ? list : []
}
