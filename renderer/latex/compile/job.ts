// The state of a project's latest compile job, and the parsers for the service's answers.

import { isRecord, textOf } from "#common/json.ts"
import type { SourcePoint } from "#common/latex/records.ts"

/** The `id` of a job that is not submitted yet, because the text is still being saved. */
export const STARTING = "starting"

export interface LatexCompileJob {
  /** Empty while no job is running. */
  id: string
  /** The id of the latest job, running or ended. */
  lastID: string
  /** "compiling", a final status of the service, or "unconfirmed" if the end of the job was never reported. */
  status: string
  message: string
  isCancelRefused: boolean
  /** Why there is no new PDF: the compile failed, its status is unknown, or it could not be submitted. */
  failure: "" | "compile" | "status" | "submit" | "disk-full"
  cancelling: boolean
  log: string
  errors: readonly LatexCompileError[]
  /** The messages of the errors that no line of the source is to blame for. */
  unlocatedErrors: readonly string[]
  logState: LatexLogState
  /** Changes whenever this state switches to another job. */
  generation: number
  /** Counts the jobs that were followed to their end. 0 for a job that was only found in the list. */
  revision: number
}

export type LatexLogState = "idle" | "loading" | "ready" | "failed"

export interface LatexCompileError extends SourcePoint {
  message: string
}

export const emptyLatexCompileJob = (): LatexCompileJob => ({
  id: "",
  lastID: "",
  status: "",
  message: "",
  isCancelRefused: false,
  failure: "",
  cancelling: false,
  log: "",
  errors: [],
  unlocatedErrors: [],
  logState: "idle",
  generation: 0,
  revision: 0
})

/** Whether TeX has reported errors, with or without a PDF. */
export const hasCompileErrors = ({ failure, errors, unlocatedErrors }: Readonly<LatexCompileJob>) =>
  failure === "compile" || errors.length > 0 || unlocatedErrors.length > 0

export const isFinal = (status: string) => ["success", "failed", "cancelled"].includes(status)

/** Returns the state of a job that has ended with this status. */
export const outcomeOf = (status: string): Pick<LatexCompileJob, "status" | "isCancelRefused" | "failure"> => ({
  status,
  isCancelRefused: false,
  failure: status === "failed" ? "compile" : status === "unconfirmed" ? "status" : ""
})

/** Sorted newest first. */
export function parseLatexJobs(value: unknown) {
  if (!Array.isArray(value)) return undefined
  const rows = value.filter(isRecord).flatMap(({ id, status, error_message, created_at, finished_at }) => {
    if (typeof id !== "string") return []
    return [{ id, status: textOf(status), message: textOf(error_message), time: textOf(created_at ?? finished_at) }]
  })
  return rows.sort((one, other) => Number(one.time < other.time) - Number(one.time > other.time))
}

export function parseLatexCompileLog(value: unknown) {
  if (typeof value === "string") return { text: value, message: "", errors: [], unlocatedErrors: [] }
  if (!isRecord(value)) return undefined
  const { log_text, error_message, errors } = value
  if (!("log_text" in value || "error_message" in value || Array.isArray(errors))) return undefined
  const reported = Array.isArray(errors) ? errors.filter(isRecord) : []
  return {
    text: textOf(log_text),
    message: textOf(error_message),
    errors: reported.flatMap(parseError),
    unlocatedErrors: reported
      .filter((error) => parseError(error).length === 0)
      .map(({ message }) => textOf(message))
      .filter(Boolean)
  }
}

export const isLineNumber = (line: unknown): line is number => Number.isSafeInteger(line) && Number(line) >= 1

const parseError = ({ file, line, message }: Record<string, unknown>): LatexCompileError[] =>
  typeof file === "string" && isLineNumber(line) ? [{ file, line, message: textOf(message) }] : []
