import { isRecord } from "#common/json.ts"

/** A changed file, as reported by version control, a session or an edit tool. */
export interface DiffRecord {
  file: string
  additions: number
  deletions: number
  patch?: string | undefined
  before?: string | undefined
  after?: string | undefined
  status?: "added" | "deleted" | "modified" | undefined
}

const LINE_HEIGHT = 24

/** How high the view of a change will be, in pixels. A patch also contains unchanged lines around the changed ones. */
export const expectedDiffHeight = ({ additions, deletions, patch }: DiffRecord) =>
  Math.max(additions + deletions, patch?.split("\n").length ?? 0) * LINE_HEIGHT

/** May be used by views that receive changes from elsewhere than the agent server. */
export function diff(value: unknown): value is DiffRecord {
  if (!isRecord(value)) return false
  const { file, additions, deletions, patch, before, after, status } = value
  if (typeof file !== "string" || typeof additions !== "number" || typeof deletions !== "number") return false
  if ([patch, before, after].some((text) => text !== undefined && typeof text !== "string")) return false
  return status === undefined || status === "added" || status === "deleted" || status === "modified"
}
