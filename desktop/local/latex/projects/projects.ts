// Stores the LaTeX projects. A deleted project stays in the trash until it is purged.

import { randomUUID } from "node:crypto"
import { setImmediate as yieldToEventLoop } from "node:timers/promises"
import type { LatexEngine } from "#common/latex/engine.ts"
import { messageText } from "#common/native/message-text.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { Files, NewFile } from "#desktop/local/latex/files/files.ts"
import type { Database } from "#desktop/local/storage/database.ts"

interface ProjectSettings {
  title: string
  engine: LatexEngine
  mainFile: string
}

export interface Project extends ProjectSettings {
  id: string
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

export interface Page {
  offset: number
  limit: number
}

const SELECT = `
  SELECT id, title, engine, main_file AS mainFile, created_at AS createdAt, updated_at AS updatedAt,
    deleted_at AS deletedAt
  FROM latex_project`
const IS_SHOWN = "deleted_at IS NULL AND id NOT IN (SELECT project_id FROM latex_import)"

/** Content per transaction of an import. Writing it takes some tenths of a second, in which no editor can save. */
const STEP_BYTES = 8 * MEBIBYTE

export function createProjects(database: Database, files: Files) {
  const removalListeners: ((id: string) => void)[] = []
  const announceRemoval = (id: string) => removalListeners.forEach((listener) => listener(id))
  let importCount = 0

  /** Throws if the project does not exist or is in the trash. */
  function get(id: string) {
    const project = database.get<Project>(`${SELECT} WHERE id = ? AND ${IS_SHOWN}`, id)
    if (!project) throw new HttpError("not_found", messageText("local.noProject"))
    return project
  }

  function changeTrashed(sql: string, id: string) {
    const { changes } = database.run(`${sql} WHERE id = ? AND deleted_at IS NOT NULL`, id)
    if (changes === 0) throw new HttpError("not_found", messageText("local.noTrashedProject"))
  }

  const pageOf = (rows: string, { offset, limit }: Page) =>
    database.all<Project>(`${SELECT} ${rows}, rowid DESC LIMIT ? OFFSET ?`, limit, offset)

  function insert({ title, engine, mainFile }: ProjectSettings) {
    const row = { id: randomUUID(), title, engine, mainFile, now: new Date().toISOString() }
    database.run(
      `INSERT INTO latex_project (id, title, engine, main_file, created_at, updated_at)
       VALUES (:id, :title, :engine, :mainFile, :now, :now)`,
      row
    )
    return row.id
  }

  return {
    get,
    list: (page: Page) => pageOf(`WHERE ${IS_SHOWN} ORDER BY updated_at DESC`, page),
    listTrashed: (page: Page) => pageOf("WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC", page),

    create: (settings: ProjectSettings, contents: readonly NewFile[]) =>
      database.transaction(() => {
        const id = insert(settings)
        files.createAll(id, contents)
        return get(id)
      }),

    /**
     * Like `create`, but in several transactions, so that editors can save in between. The project is hidden until the
     * end.
     */
    async import(settings: ProjectSettings, contents: Iterable<NewFile> | AsyncIterable<NewFile>) {
      // Removes imports that were interrupted because the process was killed.
      if (importCount++ === 0)
        database.run("DELETE FROM latex_project WHERE id IN (SELECT project_id FROM latex_import)")
      const id = database.transaction(() => {
        const id = insert(settings)
        database.run("INSERT INTO latex_import (project_id) VALUES (?)", id)
        return id
      })
      try {
        for await (const step of splitIntoSteps(contents)) {
          files.createAll(id, step)
          await yieldToEventLoop()
        }
        database.run("DELETE FROM latex_import WHERE project_id = ?", id)
        return get(id)
      } catch (error) {
        database.run("DELETE FROM latex_project WHERE id = ?", id)
        throw error
      } finally {
        importCount--
      }
    },

    update(id: string, { title, engine, mainFile }: ProjectSettings) {
      const sql = "UPDATE latex_project SET title = ?, engine = ?, main_file = ?, updated_at = ? WHERE id = ?"
      database.run(sql, title, engine, mainFile, new Date().toISOString(), id)
      return get(id)
    },

    trash(id: string) {
      database.run("UPDATE latex_project SET deleted_at = ? WHERE id = ?", new Date().toISOString(), get(id).id)
      announceRemoval(id)
    },

    restore(id: string) {
      changeTrashed("UPDATE latex_project SET deleted_at = NULL", id)
      return get(id)
    },

    purge(id: string) {
      changeTrashed("DELETE FROM latex_project", id)
      announceRemoval(id)
    },

    /** The listener is called when a project was moved to the trash, and when it was deleted from there. */
    onRemoved: (listener: (id: string) => void) => void removalListeners.push(listener)
  }
}

async function* splitIntoSteps(contents: Iterable<NewFile> | AsyncIterable<NewFile>) {
  let step: NewFile[] = []
  let bytes = 0
  for await (const file of contents) {
    const size = file.content?.length ?? 0
    if (step.length > 0 && bytes + size > STEP_BYTES) {
      yield step
      step = []
      bytes = 0
    }
    step.push(file)
    bytes += size
  }
  yield step
}
