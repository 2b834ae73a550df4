// The one writer of every text. A file's text, version and shared state are stored together, whether the change comes
// from an editor or from a request, and editors are told only what is already on disk.

import { createHash } from "node:crypto"
import { applyUpdate, Doc, encodeStateAsUpdate, encodeStateVector } from "yjs"
import { applyChanges, changesOfDelta } from "#common/latex/change.ts"
import { type Acknowledgement, SHARED_TEXT } from "#common/latex/collaboration.ts"
import type { Edit } from "#common/latex/place.ts"
import { noteUndoableEdit, undoableEdits } from "#common/latex/undoable.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import { decodeText } from "#desktop/local/latex/files/kind.ts"
import type { Proposals } from "#desktop/local/latex/proposals/proposals.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Texts = ReturnType<typeof createTexts>

/** A file is edited once a transaction. An undoable edit gets into the undo history of the file's editors. */
type EditText = (fileID: string, edit: Edit, options?: { isUndoable: boolean }) => void

interface OpenText {
  projectID: string
  document: Doc
  acknowledge: (acknowledgement: Acknowledgement) => void
  /** The document holds changes that the database lacks. It is kept until they are stored, editors or not. */
  isDirty: boolean
  /** What it has gained since it was stored, change by change. Kept only while proposals have to follow it. */
  edits: Edit[]
  /** Runs while storing fails. */
  retry?: NodeJS.Timeout | undefined
}

const RETRY_MS = 2000
const GONE = "文件已被删除，修改无法保存。"
const TRASHED = "文件已移入回收站，恢复后才能继续编辑。"
const NOT_STORED = "无法写入本地数据库，修改尚未保存。"
/** The origin of an update that comes from the database. */
const STORED = Symbol("stored")

export function createTexts(database: Database, proposals: Proposals, isRestart: boolean) {
  const open = new Map<string, OpenText>()
  /** The files that editors have had from this process. */
  const known = new Set<string>()

  const describe = (fileID: string) =>
    database.get<{ projectID: string; kind: string; isTrashed: 0 | 1 }>(
      `SELECT project_id AS projectID, kind, coalesce(file.deleted_at, project.deleted_at) IS NOT NULL AS isTrashed
       FROM latex_file file JOIN latex_project project ON project.id = project_id WHERE file.id = ?`,
      fileID
    )

  function requireEditable(fileID: string) {
    const file = describe(fileID)
    if (file?.kind !== "text") throw new HttpError("not_found", "文件不存在或不是文本文件。")
    if (file.isTrashed) throw new HttpError("not_found", TRASHED)
    return file
  }

  /** Includes what could not be stored, so that on a full disk an export still rescues it. */
  function bytes(fileID: string) {
    const entry = open.get(fileID)
    if (entry?.isDirty) return Buffer.from(textOf(entry.document))
    const row = database.get<{ content: Uint8Array<ArrayBuffer> }>(
      "SELECT content FROM latex_file WHERE id = ?",
      fileID
    )
    if (!row) throw new HttpError("not_found", "文件不存在")
    return row.content
  }

  const read = (fileID: string) => decodeText(bytes(fileID))

  const storedState = (fileID: string) =>
    database.get<{ state: Uint8Array | null }>("SELECT state FROM latex_file WHERE id = ?", fileID)?.state ?? null

  function save(fileID: string, text: string, state: Uint8Array | null, edits: readonly Edit[]) {
    const values = { fileID, now: new Date().toISOString() }
    database.transaction(() => {
      if (edits.length > 0) proposals.follow(fileID, text, edits)
      database.run("UPDATE latex_file SET state = ? WHERE id = ?", state, fileID)
      const { changes } = database.run(
        `UPDATE latex_file SET content = coalesce(:content, x''), version = version + 1, updated_at = :now
         WHERE id = :fileID AND content <> coalesce(:content, x'')`,
        { ...values, content: Buffer.from(text) }
      )
      if (changes === 0) return
      database.run(
        "UPDATE latex_project SET updated_at = :now WHERE id = (SELECT project_id FROM latex_file WHERE id = :fileID)",
        values
      )
    })
  }

  /** Stores what an open text has gained, and tells its editors how it stands. Never throws: a failure is retried. */
  function store(fileID: string) {
    const entry = open.get(fileID)
    if (!entry) return
    const text = textOf(entry.document)
    const isRetry = entry.retry !== undefined
    clearTimeout(entry.retry)
    try {
      // Also into the trash: whoever restores the file finds the last letters in it.
      if (entry.isDirty) save(fileID, text, encodeStateAsUpdate(entry.document), entry.edits)
      entry.isDirty = false
      entry.edits = []
      entry.retry = undefined
      const file = describe(fileID)
      if (!file || file.isTrashed) entry.acknowledge({ ok: false, error: file ? TRASHED : GONE })
      else entry.acknowledge({ ok: true, content_hash: createHash("sha256").update(text).digest("hex") })
    } catch (error) {
      if (!isRetry) console.error(`Failed to store the text of file ${fileID}`, error)
      entry.retry = setTimeout(store, RETRY_MS, fileID).unref()
      entry.acknowledge({ ok: false, error: storageFailure(error)?.message ?? NOT_STORED })
    }
    release(fileID)
  }

  function release(fileID: string) {
    const entry = open.get(fileID)
    if (entry?.document.isDestroyed && !entry.isDirty) open.delete(fileID)
  }

  /** A failing store is left to its retry: it could succeed inside a transaction that is then rolled back. */
  function settle(projectID: string) {
    for (const [fileID, entry] of open)
      if (entry.projectID === projectID && entry.isDirty && !entry.retry) store(fileID)
  }

  /** Edits a copy, so that editors see nothing of a transaction that fails. Gives the update that they lack. */
  function saveEdit(fileID: string, edit: Edit, isUndoable: boolean) {
    if (open.get(fileID)?.isDirty) throw new HttpError("storage", NOT_STORED)
    const [text, state] = [read(fileID), storedState(fileID)]
    // No editor has had this file, so none will ask for its shared state, unless to undo the edit.
    if (!state && !isUndoable) return save(fileID, applyChanges(text, edit), null, [edit])
    const copy = state ? documentOf(state) : seeded(text)
    const before = encodeStateVector(copy)
    copy.transact(() => {
      const shared = copy.getText(SHARED_TEXT)
      for (const { from, to, insert } of edit.toReversed()) {
        shared.delete(from, to - from)
        shared.insert(from, insert)
      }
      if (isUndoable) noteUndoableEdit(copy, text, edit)
    })
    save(fileID, textOf(copy), encodeStateAsUpdate(copy), [edit])
    return encodeStateAsUpdate(copy, before)
  }

  /**
   * The state of a file for its first editor. The history of a text only grows, and slows down every key. It is needed by
   * editors that come back with an earlier state, so it is dropped when no page can have one.
   */
  function firstState(fileID: string) {
    const state = storedState(fileID)
    if (state && (isRestart || known.has(fileID))) return state
    const text = read(fileID)
    const document = seeded(text)
    if (state) undoableEdits(document).push(undoableEdits(documentOf(state)).toArray())
    const fresh = encodeStateAsUpdate(document)
    try {
      // Kept before anybody sees it: seeded a second time, the text would double for an editor that comes back.
      save(fileID, text, fresh, [])
      return fresh
    } catch (error) {
      // On a full disk the user can go on writing all the same. It is stored once there is room.
      if (!state) throw error
      console.warn(`Could not drop the history of file ${fileID}`, error)
      return state
    }
  }

  return {
    requireEditable,
    bytes,
    read,
    store,
    settle,

    /** Fills an empty document with the file's text, and keeps the two in step until the document is destroyed. */
    attach(fileID: string, document: Doc, acknowledge: OpenText["acknowledge"]) {
      const { projectID } = requireEditable(fileID)
      const earlier = open.get(fileID)
      applyUpdate(document, earlier ? encodeStateAsUpdate(earlier.document) : firstState(fileID))
      known.add(fileID)
      const entry: OpenText = { isDirty: false, edits: [], ...earlier, projectID, document, acknowledge }
      open.set(fileID, entry)
      document.on("update", (_, origin) => (entry.isDirty ||= origin !== STORED))
      document.getText(SHARED_TEXT).observe((event, { origin }) => {
        // To know the changes, the library walks through the whole text.
        if (origin !== STORED && proposals.isAwaited(fileID)) entry.edits.push(changesOfDelta(event.delta))
      })
      document.on("destroy", () => release(fileID))
    },

    /** One transaction of the database in which texts can be edited. Open editors get the edits after its commit. */
    transaction<Result>(projectID: string, work: (edit: EditText) => Result) {
      settle(projectID)
      const updates = new Map<string, Uint8Array | void>()
      const result = database.transaction(() =>
        work((fileID, edit, { isUndoable } = { isUndoable: false }) =>
          updates.set(fileID, saveEdit(fileID, edit, isUndoable))
        )
      )
      for (const [fileID, update] of updates) {
        const document = open.get(fileID)?.document
        if (document && update) applyUpdate(document, update, STORED)
        store(fileID)
      }
      return result
    },

    /** The last chance for what has not been stored. */
    close() {
      for (const [fileID, entry] of open) {
        if (entry.isDirty) store(fileID)
        clearTimeout(entry.retry)
      }
      open.clear()
    }
  }
}

function documentOf(state: Uint8Array) {
  const document = new Doc({ gc: false })
  applyUpdate(document, state)
  return document
}

function seeded(text: string) {
  const document = new Doc({ gc: false })
  document.getText(SHARED_TEXT).insert(0, text)
  return document
}

const textOf = (document: Doc) => document.getText(SHARED_TEXT).toString()
