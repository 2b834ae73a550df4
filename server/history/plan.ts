import { join } from "node:path"
import type { Session } from "#common/records/session.ts"
import { Path } from "#server/runtime/global.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

/**
 * Returns the path of the file in which the agent "plan" writes a session's plan. It lies in the project if that is
 * under version control.
 */
export const plan = ({ slug, time }: Pick<Session, "slug" | "time">, { project, worktree }: Instance) =>
  join(project.vcs === undefined ? Path.data : join(worktree, ".kestrune"), "plans", `${time.created}-${slug}.md`)
