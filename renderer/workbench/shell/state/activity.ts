// The latest activity of the app's own tools in a conversation.

import type { WorkspaceModule } from "#renderer/workbench/shell/modules.ts"

export interface ActivityState {
  activity: Activity | null
  reviewProjectID: string
  reviewTaskID: string
  /** Whether the review task is polled until it ends. */
  reviewMonitor: boolean
}

export interface Activity {
  module: WorkspaceModule
  title: string
  /** "submitted" means that the tool has returned, but its task is still running in the cloud. */
  status: "pending" | "running" | "submitted" | "done"
  steps: readonly string[]
  /** The compile job that a "submitted" LaTeX tool has started. */
  compile?: { projectID: string; jobID: string } | undefined
}

export const NO_ACTIVITY: ActivityState = {
  activity: null,
  reviewProjectID: "",
  reviewTaskID: "",
  reviewMonitor: false
}

export const runningActivity = ({ activity }: ActivityState) => (activity?.status === "done" ? null : activity)
