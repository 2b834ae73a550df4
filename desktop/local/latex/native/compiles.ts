import type { LatexJobStatus, LatexLogError, PdfBox, SourcePoint } from "#common/latex/records.ts"

type Awaitable<Value> = Value | Promise<Value>

/** What the agent's operations ask of the compiler, which itself stands on the projects. */
export interface Compiles {
  /** Nothing for a project that was never compiled. */
  newest(projectID: string): Awaitable<CompileReport | undefined>
  /** Null when the line left nothing in the PDF. Refuses a job that has no PDF. */
  position(projectID: string, jobID: string, point: SourcePoint): Awaitable<PdfBox | null>
}

interface CompileReport {
  job_id: string
  status: LatexJobStatus
  error_message?: string | null | undefined
  errors: readonly LatexLogError[]
}
