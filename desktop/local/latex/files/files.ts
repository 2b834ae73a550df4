// The files and folders of projects, and their trash. Callers have to check that the project exists.

import { randomUUID } from "node:crypto"
import { smallestChange } from "#common/latex/change.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { type FileKind, kindOf } from "#desktop/local/latex/files/kind.ts"
import { createPathClaims, requireNewPath, requirePath } from "#desktop/local/latex/files/paths.ts"
import type { Texts } from "#desktop/local/latex/shared-text/texts.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Files = ReturnType<typeof createFiles>

/** `id` and `version` together identify the content. */
export interface ProjectFile {
  id: string
  projectID: string
  path: string
  kind: FileKind
  version: number
  size: number
  updatedAt: string
  deletedAt: string | null
  /** The encoding in which a text has come. Null if it was pure ASCII, or was created here. */
  encoding: string | null
  /** Whether the document had declared that encoding. */
  isAsDeclared: 0 | 1 | null
}

/** A folder if it has no content. */
export interface NewFile {
  path: string
  /** Of a text with an `encoding`, it is already converted to UTF-8. */
  content?: Uint8Array
  encoding?: string
  isAsDeclared?: boolean
}

const SELECT = `
  SELECT id, project_id AS projectID, path, kind, version, length(content) AS size, updated_at AS updatedAt,
    deleted_at AS deletedAt, encoding, is_as_declared AS isAsDeclared
  FROM latex_file LEFT JOIN latex_encoding ON file_id = id`

const MAX_RECENT_TEXTS = 50

const versionKey = (fileID: string, version: number) => `${fileID} ${version}`

export function createFiles(database: Database, texts: Texts) {
  /** The texts that were read last, by file and version. */
  const recentTexts = new Map<string, string>()

  /** Stores open texts first, so that versions and sizes match the text in the editors. */
  function select(projectID: string, rest: string, ...values: (string | number)[]) {
    texts.storeOpenTexts(projectID)
    return database.all<ProjectFile>(`${SELECT} WHERE project_id = ? AND ${rest}`, projectID, ...values)
  }

  const list = (projectID: string) => select(projectID, "deleted_at IS NULL ORDER BY path")

  const find = (projectID: string, path: string) =>
    select(projectID, "deleted_at IS NULL AND path = ?", requirePath(path))[0]

  function get(projectID: string, path: string) {
    const file = find(projectID, path)
    if (!file) throw notFound(path)
    return file
  }

  /** Runs `work` in a transaction, and updates the project's modification time. */
  function changeProject(projectID: string, work: (now: string) => void) {
    const now = new Date().toISOString()
    // Must happen before the transaction, whose rollback would undo changes that editors already show as saved.
    texts.storeOpenTexts(projectID)
    database.transaction(() => {
      work(now)
      database.run("UPDATE latex_project SET updated_at = ? WHERE id = ?", now, projectID)
    })
  }

  function createAll(projectID: string, contents: readonly NewFile[]) {
    const claim = createPathClaims(list(projectID))
    changeProject(projectID, (now) => {
      for (const { path: raw, content, encoding, isAsDeclared = false } of contents) {
        const path = requireNewPath(raw)
        const kind = encoding ? "text" : content ? kindOf(path, content) : "directory"
        claim({ path, kind })
        const id = randomUUID()
        // node:sqlite can bind an empty array as NULL.
        const sql = `INSERT INTO latex_file (id, project_id, path, kind, version, updated_at, content)
          VALUES (?, ?, ?, ?, 1, ?, coalesce(?, x''))`
        database.run(sql, id, projectID, path, kind, now, content ?? null)
        if (encoding) database.run("INSERT INTO latex_encoding VALUES (?, ?, ?)", id, encoding, Number(isAsDeclared))
      }
    })
  }

  return {
    list,
    find,
    get,
    createAll,
    /** Of a text, the bytes are those of UTF-8. */
    bytes: (file: ProjectFile) => texts.bytes(file.id),
    read: (file: ProjectFile) => texts.read(file.id),

    /** Like `read`, for an agent that will refer to this version of the text. */
    text({ id, version }: ProjectFile) {
      const text = texts.read(id)
      recentTexts.delete(versionKey(id, version))
      recentTexts.set(versionKey(id, version), text)
      const [oldest] = recentTexts.keys()
      if (oldest && recentTexts.size > MAX_RECENT_TEXTS) recentTexts.delete(oldest)
      return text
    },

    /** The text that the agent has read, to which its offsets refer. Returns undefined if it is no longer in memory. */
    earlierText: (fileID: string, version: number) => recentTexts.get(versionKey(fileID, version)),

    create(projectID: string, file: NewFile) {
      createAll(projectID, [file])
      return get(projectID, file.path)
    },

    /** Replaces the bytes of an asset by their text in UTF-8. */
    becomeText({ id }: ProjectFile, { content, encoding = "utf-8", isAsDeclared = false }: NewFile) {
      database.transaction(() => {
        database.run("UPDATE latex_file SET kind = 'text', content = ? WHERE id = ?", content ?? null, id)
        database.run("INSERT INTO latex_encoding VALUES (?, ?, ?)", id, encoding, Number(isAsDeclared))
      })
    },

    write(file: ProjectFile, text: string) {
      const difference = smallestChange(texts.read(file.id), text.toWellFormed())
      if (difference) texts.transaction(file.projectID, (edit) => edit(file.id, [difference]))
      return get(file.projectID, file.path)
    },

    /** Renames a file, or a folder with its content. Files keep their ids, so open editors and proposals stay valid. */
    rename(projectID: string, oldPath: string, wantedPath: string) {
      const from = requirePath(oldPath)
      const to = requireNewPath(wantedPath)
      const { moved = [], others = [] } = Object.groupBy(list(projectID), ({ path }) =>
        path === from || isBelow(path, from) ? "moved" : "others"
      )
      const [first] = moved
      if (!first) throw notFound(from)
      const kind = first.path === from ? first.kind : "directory"
      if (isBelow(to, from)) throw new HttpError("invalid", messageText("local.moveInside", { from }))
      // Folders are not merged.
      if (others.some(({ path }) => isBelow(path, to)))
        throw new HttpError("conflict", messageText("local.pathTaken", { path: to }))
      createPathClaims(others)({ path: to, kind })
      changeProject(projectID, (now) => {
        // Shorter paths first: if a/b is renamed to a, the new path of a/b/b is the old one of a/b.
        for (const file of moved.toSorted((one, other) => one.path.length - other.path.length)) {
          const path = requirePath(to + file.path.slice(from.length))
          database.run("UPDATE latex_file SET path = ?, updated_at = ? WHERE id = ?", path, now, file.id)
          const sql = "UPDATE latex_project SET main_file = ? WHERE id = ? AND main_file = ?"
          database.run(sql, path, projectID, file.path)
        }
      })
      return { from, to }
    },

    trash({ id, projectID, path }: ProjectFile) {
      if (list(projectID).some((other) => isBelow(other.path, path)))
        throw new HttpError("conflict", messageText("local.folderNotEmpty", { path }))
      changeProject(projectID, (now) => database.run("UPDATE latex_file SET deleted_at = ? WHERE id = ?", now, id))
    },

    listTrashed: (projectID: string, { offset, limit }: { offset: number; limit: number }) =>
      select(
        projectID,
        "deleted_at IS NOT NULL ORDER BY deleted_at DESC, latex_file.rowid LIMIT ? OFFSET ?",
        limit,
        offset
      ),

    restore(projectID: string, fileID: string) {
      const [file] = select(projectID, "deleted_at IS NOT NULL AND id = ?", fileID)
      if (!file) throw new HttpError("not_found", messageText("local.noTrashedFile"))
      createPathClaims(list(projectID))(file)
      changeProject(projectID, () => database.run("UPDATE latex_file SET deleted_at = NULL WHERE id = ?", fileID))
      // Editors of the deleted file show that changes can't be saved. Storing the text clears that error.
      texts.store(fileID)
      return get(projectID, file.path)
    }
  }
}

const isBelow = (path: string, folder: string) => path.startsWith(`${folder}/`)

const notFound = (path: string) => new HttpError("not_found", messageText("local.noFile", { path }))
