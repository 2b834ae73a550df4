// The projects and their trash, which keeps a project until it is purged.

import { randomUUID } from "node:crypto"
import type { LatexEngine } from "#common/latex/records.ts"
import { HttpError } from "../../http/error.ts"
import type { Database } from "../../storage/database.ts"
import type { Files, NewFile } from "../files/files.ts"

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

export function createProjects(database: Database, files: Files) {
  const purgeListeners: ((id: string) => void)[] = []

  /** Refuses a project in the trash like one that does not exist. */
  function get(id: string) {
    const project = database.get<Project>(`${SELECT} WHERE id = ? AND deleted_at IS NULL`, id)
    if (!project) throw new HttpError("not_found", "项目不存在或已在回收站中")
    return project
  }

  function changeTrashed(sql: string, id: string) {
    const { changes } = database.run(`${sql} WHERE id = ? AND deleted_at IS NOT NULL`, id)
    if (changes === 0) throw new HttpError("not_found", "回收站中没有这个项目")
  }

  const pageOf = (rows: string, { offset, limit }: Page) =>
    database.all<Project>(`${SELECT} ${rows}, rowid DESC LIMIT ? OFFSET ?`, limit, offset)

  return {
    get,
    list: (page: Page) => pageOf("WHERE deleted_at IS NULL ORDER BY updated_at DESC", page),
    trashed: (page: Page) => pageOf("WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC", page),

    create: ({ title, engine, mainFile }: ProjectSettings, contents: readonly NewFile[]) =>
      database.transaction(() => {
        const row = { id: randomUUID(), title, engine, mainFile, now: new Date().toISOString() }
        database.run("INSERT INTO latex_project VALUES (:id, :title, :engine, :mainFile, :now, :now, NULL)", row)
        files.createAll(row.id, contents)
        return get(row.id)
      }),

    update(id: string, { title, engine, mainFile }: ProjectSettings) {
      const sql = "UPDATE latex_project SET title = ?, engine = ?, main_file = ?, updated_at = ? WHERE id = ?"
      database.run(sql, title, engine, mainFile, new Date().toISOString(), id)
      return get(id)
    },

    trash(id: string) {
      database.run("UPDATE latex_project SET deleted_at = ? WHERE id = ?", new Date().toISOString(), get(id).id)
    },

    restore(id: string) {
      changeTrashed("UPDATE latex_project SET deleted_at = NULL", id)
      return get(id)
    },

    purge(id: string) {
      changeTrashed("DELETE FROM latex_project", id)
      for (const listener of purgeListeners) listener(id)
    },

    /** For whoever keeps something of a project outside the database. */
    onPurged: (listener: (id: string) => void) => void purgeListeners.push(listener)
  }
}
