// Stores the compile jobs in the database. Their output is in folders that are named by job id.

import { randomUUID } from "node:crypto"
import type { LatexEngine } from "#common/latex/engine.ts"
import type { LatexJobStatus, LatexLogError } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import type { Database, Migration } from "#desktop/local/storage/database.ts"

export interface Job {
  id: string
  projectID: string
  mainFile: string
  engine: LatexEngine
  status: LatexJobStatus
  createdAt: string
  finishedAt: string | null
  message: string | null
  /** The project's root folder as TeX saw it. Null unless the job succeeded. */
  root: string | null
}

export type Ending =
  | { status: "success"; root: string; errors: readonly LatexLogError[] }
  | { status: "failed"; message: string; errors?: readonly LatexLogError[] }
  | { status: "cancelled"; message?: string }

export const ARTIFACTS = { pdf: "output.pdf", synctex: "output.synctex.gz", log: "output.log" }

export const JOB_MIGRATIONS: readonly Migration[] = [
  {
    name: "latex-jobs",
    sql: `
      CREATE TABLE latex_job (
        sequence INTEGER PRIMARY KEY,
        id TEXT NOT NULL UNIQUE,
        project_id TEXT NOT NULL REFERENCES latex_project ON DELETE CASCADE,
        main_file TEXT NOT NULL,
        engine TEXT NOT NULL,
        created_at TEXT NOT NULL,
        -- These stay empty until the job has ended.
        status TEXT CHECK (status IN ('success', 'failed', 'cancelled')),
        finished_at TEXT,
        message TEXT,
        root TEXT,
        -- JSON
        errors TEXT
      ) STRICT;
      CREATE INDEX latex_job_project ON latex_job (project_id);
    `
  }
]

/** The message of a job that ended with the app. It counts as cancelled, because the document is not the reason. */
export const INTERRUPTED = messageText("local.interrupted")

const KEPT_JOBS = 5

const SELECT = `
  SELECT id, project_id AS projectID, main_file AS mainFile, engine, created_at AS createdAt, status,
    finished_at AS finishedAt, message, root
  FROM latex_job`

type Row = Omit<Job, "status"> & { status: Ending["status"] | null }

export function createJobs(database: Database) {
  /** Unfinished jobs of this process. All others without a status were interrupted when an earlier process ended. */
  const unfinishedJobs = new Map<string, Partial<Job>>()

  const jobOf = (row: Row): Job =>
    row.status
      ? { ...row, status: row.status }
      : { ...row, status: "cancelled", ...(unfinishedJobs.get(row.id) ?? { message: INTERRUPTED }) }

  return {
    /** Newest first. */
    list: (projectID: string) =>
      database.all<Row>(`${SELECT} WHERE project_id = ? ORDER BY sequence DESC`, projectID).map(jobOf),

    errors(id: string): LatexLogError[] {
      const row = database.get<{ errors: string | null }>("SELECT errors FROM latex_job WHERE id = ?", id)
      return JSON.parse(row?.errors ?? "[]")
    },

    add(order: Pick<Job, "projectID" | "mainFile" | "engine">) {
      const row = { ...order, id: randomUUID(), createdAt: new Date().toISOString() }
      database.run(
        `INSERT INTO latex_job (id, project_id, main_file, engine, created_at)
         VALUES (:id, :projectID, :mainFile, :engine, :createdAt)`,
        row
      )
      unfinishedJobs.set(row.id, { status: "queued" })
      return jobOf({ ...row, status: null, finishedAt: null, message: null, root: null })
    },

    begin: (id: string) => void unfinishedJobs.set(id, { status: "compiling" }),

    end(id: string, ending: Ending) {
      const { errors, ...end } = {
        message: null,
        root: null,
        errors: [],
        ...ending,
        finishedAt: new Date().toISOString()
      }
      // Set first, because it is still reported if the disk is full and the update below fails.
      unfinishedJobs.set(id, end)
      database.run(
        `UPDATE latex_job SET status = :status, finished_at = :finishedAt, message = :message, root = :root,
           errors = :errors
         WHERE id = :id`,
        { ...end, id, errors: JSON.stringify(errors) }
      )
      unfinishedJobs.delete(id)
    },

    /** Deletes old jobs of a project, but never the newest one with a PDF. */
    prune(projectID: string) {
      const jobs = this.list(projectID).filter(({ status }) => status !== "queued" && status !== "compiling")
      const newestSuccess = jobs.find(({ status }) => status === "success")
      for (const job of jobs.slice(KEPT_JOBS))
        if (job !== newestSuccess) database.run("DELETE FROM latex_job WHERE id = ?", job.id)
    },

    /** The ids of all jobs and of their projects. */
    ids: () =>
      new Set(database.all<Pick<Job, "id" | "projectID">>(SELECT).flatMap(({ id, projectID }) => [id, projectID]))
  }
}
