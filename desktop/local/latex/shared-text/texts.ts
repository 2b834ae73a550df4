// All changes to texts go through this module. It stores a file's text, version and shared state in one transaction,
// whether an editor or a request has changed it, and acknowledges a change only when it is on disk.

import { createHash } from "node:crypto"
import { applyUpdate, Doc, encodeStateAsUpdate, encodeStateVector } from "yjs"
import { applyChanges, changesOfDelta } from "#common/latex/change.ts"
import { type Acknowledgement, SHARED_TEXT } from "#common/latex/collaboration.ts"
import type { Edit } from "#common/latex/place.ts"
import { addUndoableEdit, undoableEdits } from "#common/latex/undoable.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import { decodeText } from "#desktop/local/latex/files/kind.ts"
import type { Proposals } from "#desktop/local/latex/proposals/proposals.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Texts = ReturnType<typeof createTexts>

/** Can be called once per file and transaction. Editors add an undoable edit to their undo history. */
type EditText = (fileID: string, edit: Edit, options?: { isUndoable: boolean }) => void

interface OpenText {
  projectID: string
  document: Doc
  acknowledge: (acknowledgement: Acknowledgement) => void
  /** The document has unstored changes. It is kept until they are stored, even if all editors are closed. */
  isDirty: boolean
  /** The edits since it was stored. Recorded only if the file has pending proposals, which have to move along. */
  edits: Edit[]
  /** Set while storing fails. */
  retry?: NodeJS.Timeout | undefined
}

const RETRY_MS = 2000
const GONE = messageText("local.textDeleted")
const TRASHED = messageText("local.textTrashed")
const NOT_STORED = messageText("local.textNotStored")
/** The Yjs origin of updates that are already stored. */
const STORED = Symbol("stored")

export function createTexts(database: Database, proposals: Proposals, isRestart: boolean) {
  const openTexts = new Map<string, OpenText>()
  /** The files that were opened in an editor since this process started. */
  const openedFiles = new Set<string>()

  const findFile = (fileID: string) =>
    database.get<{ projectID: string; kind: string; isTrashed: 0 | 1 }>(
      `SELECT project_id AS projectID, kind, coalesce(file.deleted_at, project.deleted_at) IS NOT NULL AS isTrashed
       FROM latex_file file JOIN latex_project project ON project.id = project_id WHERE file.id = ?`,
      fileID
    )

  function requireEditable(fileID: string) {
    const file = findFile(fileID)
    if (file?.kind !== "text") throw new HttpError("not_found", messageText("local.noTextFile"))
    if (file.isTrashed) throw new HttpError("not_found", TRASHED)
    return file
  }

  /** Returns the current content. It includes unstored changes, so an export is complete even if the disk is full. */
  function bytes(fileID: string) {
    const entry = openTexts.get(fileID)
    if (entry?.isDirty) return Buffer.from(textOf(entry.document))
    const row = database.get<{ content: Uint8Array<ArrayBuffer> }>(
      "SELECT content FROM latex_file WHERE id = ?",
      fileID
    )
    if (!row) throw new HttpError("not_found", messageText("local.fileGone"))
    return row.content
  }

  const read = (fileID: string) => decodeText(bytes(fileID))

  const storedState = (fileID: string) =>
    database.get<{ state: Uint8Array | null }>("SELECT state FROM latex_file WHERE id = ?", fileID)?.state ?? null

  function save(fileID: string, text: string, state: Uint8Array | null, edits: readonly Edit[]) {
    const values = { fileID, now: new Date().toISOString() }
    database.transaction(() => {
      if (edits.length > 0) proposals.movePending(fileID, text, edits)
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

  /**
   * Stores the changes of an open text, and sends the result to its editors. Never throws: it retries later instead.
   */
  function store(fileID: string) {
    const entry = openTexts.get(fileID)
    if (!entry) return
    const text = textOf(entry.document)
    const isRetry = entry.retry !== undefined
    clearTimeout(entry.retry)
    try {
      // Also stores changes to a file in the trash, so that they are there if it is restored.
      if (entry.isDirty) save(fileID, text, encodeStateAsUpdate(entry.document), entry.edits)
      entry.isDirty = false
      entry.edits = []
      entry.retry = undefined
      const file = findFile(fileID)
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
    const entry = openTexts.get(fileID)
    if (entry?.document.isDestroyed && !entry.isDirty) openTexts.delete(fileID)
  }

  /**
   * Stores the changes of a project's open texts. Skips those that wait for a retry: storing them here could succeed
   * within a transaction that is rolled back later.
   */
  function storeOpenTexts(projectID: string) {
    for (const [fileID, entry] of openTexts)
      if (entry.projectID === projectID && entry.isDirty && !entry.retry) store(fileID)
  }

  /**
   * Stores an edit, and returns the update for the open editors. They get it after the commit, because the transaction
   * can still fail.
   */
  function saveEdit(fileID: string, edit: Edit, isUndoable: boolean) {
    if (openTexts.get(fileID)?.isDirty) throw new HttpError("storage", NOT_STORED)
    const text = read(fileID)
    const state = storedState(fileID)
    // No editor has opened this file yet. It needs a shared state only if the edit can be undone.
    if (!state && !isUndoable) return save(fileID, applyChanges(text, edit), null, [edit])
    const copy = state ? documentOf(state) : createDocument(text)
    const previousVector = encodeStateVector(copy)
    copy.transact(() => {
      const shared = copy.getText(SHARED_TEXT)
      for (const { from, to, insert } of edit.toReversed()) {
        shared.delete(from, to - from)
        shared.insert(from, insert)
      }
      if (isUndoable) addUndoableEdit(copy, text, edit)
    })
    save(fileID, textOf(copy), encodeStateAsUpdate(copy), [edit])
    return encodeStateAsUpdate(copy, previousVector)
  }

  /**
   * Returns a file's state for its first editor. The edit history in a Yjs document only grows, and slows down typing.
   * Only pages that reconnect with an earlier state need it, so it is dropped if there can't be any.
   */
  function firstState(fileID: string) {
    const state = storedState(fileID)
    if (state && (isRestart || openedFiles.has(fileID))) return state
    const text = read(fileID)
    const document = createDocument(text)
    if (state) undoableEdits(document).push(undoableEdits(documentOf(state)).toArray())
    const newState = encodeStateAsUpdate(document)
    try {
      // Stored before an editor gets it. If another state were created later, merging the two would duplicate the text.
      save(fileID, text, newState, [])
      return newState
    } catch (error) {
      // The disk may be full. The user can still edit with the old state.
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
    storeOpenTexts,

    /** Loads the file's text into an empty document, and stores its changes until the document is destroyed. */
    attach(fileID: string, document: Doc, acknowledge: OpenText["acknowledge"]) {
      const { projectID } = requireEditable(fileID)
      const earlier = openTexts.get(fileID)
      applyUpdate(document, earlier ? encodeStateAsUpdate(earlier.document) : firstState(fileID))
      openedFiles.add(fileID)
      const entry: OpenText = { isDirty: false, edits: [], ...earlier, projectID, document, acknowledge }
      openTexts.set(fileID, entry)
      document.on("update", (_, origin) => (entry.isDirty ||= origin !== STORED))
      document.getText(SHARED_TEXT).observe((event, { origin }) => {
        // `event.delta` is slow, because Yjs iterates over the whole text.
        if (origin !== STORED && proposals.hasPending(fileID)) entry.edits.push(changesOfDelta(event.delta))
      })
      document.on("destroy", () => release(fileID))
    },

    /** Runs a database transaction that can edit texts. Open editors get the edits after the commit. */
    transaction<Result>(projectID: string, work: (edit: EditText) => Result) {
      storeOpenTexts(projectID)
      const updates = new Map<string, Uint8Array | void>()
      const result = database.transaction(() =>
        work((fileID, edit, { isUndoable } = { isUndoable: false }) =>
          updates.set(fileID, saveEdit(fileID, edit, isUndoable))
        )
      )
      for (const [fileID, update] of updates) {
        const document = openTexts.get(fileID)?.document
        if (document && update) applyUpdate(document, update, STORED)
        store(fileID)
      }
      return result
    },

    /** Stores all remaining changes. */
    close() {
      for (const [fileID, entry] of openTexts) {
        if (entry.isDirty) store(fileID)
        clearTimeout(entry.retry)
      }
      openTexts.clear()
    }
  }
}

function documentOf(state: Uint8Array) {
  const document = new Doc({ gc: false })
  applyUpdate(document, state)
  return document
}

function createDocument(text: string) {
  const document = new Doc({ gc: false })
  document.getText(SHARED_TEXT).insert(0, text)
  return document
}

const textOf = (document: Doc) => document.getText(SHARED_TEXT).toString()
