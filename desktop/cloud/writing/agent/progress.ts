export interface ProgressReport {
  /** "edit" means that a change was saved, "warning" that the user should check something. */
  kind: "step" | "usage" | "warning" | "edit"
  label: string
}

export type Progress = (report: ProgressReport) => void
