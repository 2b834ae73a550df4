// What the app's own tools last did in a conversation.

import type { WorkspaceModule } from "#renderer/workbench/shell/modules.ts"

export interface ActivityState {
  activity: Activity | null
  reviewProjectID: string
  reviewTaskID: string
  /** The review task is followed until it ends. */
  reviewMonitor: boolean
}

export interface Activity {
  module: WorkspaceModule
  title: string
  /** "submitted" when the tool has returned and its task runs on in the cloud. */
  status: "pending" | "running" | "submitted" | "done"
  steps: readonly string[]
  /** The compile job that a "submitted" LaTeX tool has left running. */
  compile?: { projectID: string; jobID: string } | undefined
}

export const NO_ACTIVITY: ActivityState = {
  activity: null,
  reviewProjectID: "",
  reviewTaskID: "",
  reviewMonitor: false
}

export const runningActivity = ({ activity }: ActivityState) => (activity?.status === "done" ? null : activity)
