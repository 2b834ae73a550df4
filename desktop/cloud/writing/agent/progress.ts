export interface ProgressReport {
  /** "edit" when a change was saved, "warning" when the user should look. */
  kind: "step" | "usage" | "warning" | "edit"
  label: string
}

export type Progress = (report: ProgressReport) => void
