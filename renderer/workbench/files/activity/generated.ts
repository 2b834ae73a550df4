// Which files of a folder a session has made.

import type { WorkspaceFile } from "#common/bridge/quorvel.ts"
import { WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"

/** Some file systems keep times in steps of two seconds. */
const RUN_SLACK_MS = 2000

/** Only in a `managed` folder does a file's time count: in her own, the user saves files while a command runs. */
export function generatedPaths(
  directory: string,
  listing: readonly WorkspaceFile[],
  activity: Pick<SessionFileActivity, "written" | "runs"> | undefined,
  managed = false
): ReadonlySet<string> {
  if (!activity) return new Set()
  const windows = /^([a-z]:[\\/]|\\\\)/i.test(directory)
  const root = `${normalizePath(directory, windows).replace(/\/+$/, "")}/`
  // What lies outside keeps its root or its "..", and so equals no path of the listing.
  const written = new Set(
    activity.written
      .map(({ path }) => normalizePath(path, windows))
      .map((path) => (path.startsWith(root) ? path.slice(root.length) : path))
  )
  const changedInRun = ({ path, modified }: WorkspaceFile) =>
    !isDownload(path) &&
    activity.runs.some(({ start, end }) => start - RUN_SLACK_MS <= modified && modified <= end + RUN_SLACK_MS)
  const generated = listing.filter(
    (file) => written.has(normalizePath(file.path, windows)) || (managed && changedInRun(file))
  )
  return new Set(generated.map(({ path }) => path))
}

export const isDownload = (path: string) => `${path}/`.startsWith(`${WORKSPACE_DOWNLOAD_FOLDER}/`)

function normalizePath(given: string, windows: boolean) {
  const path = windows ? given.replaceAll("\\", "/").toLowerCase() : given
  const root = (windows ? /^([a-z]:\/|\/\/[^/]+\/[^/]+\/?|\/)/ : /^\//).exec(path)?.[0] ?? ""
  const segments: string[] = []
  for (const segment of path.slice(root.length).split("/")) {
    if (segment === "" || segment === ".") continue
    if (segment !== "..") segments.push(segment)
    else if (segments.length > 0 && segments.at(-1) !== "..") segments.pop()
    else if (!root) segments.push(segment)
  }
  return root + segments.join("/")
}
