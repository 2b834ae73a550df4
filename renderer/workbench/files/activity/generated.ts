// Determines which files of a folder a session has created.

import { WORKSPACE_DOWNLOAD_FOLDER } from "#common/product.ts"
import type { ListedFile } from "#common/records/file.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"

/** Some file systems store times with a precision of two seconds. */
const RUN_SLACK_MS = 2000

/** File times count only if the folder `isManaged`. In the user's own folder, the user may save files during a command. */
export function generatedPaths(
  directory: string,
  listing: readonly ListedFile[],
  activity: Pick<SessionFileActivity, "written" | "runs"> | undefined,
  isManaged = false
): ReadonlySet<string> {
  if (!activity) return new Set()
  const isWindows = /^([a-z]:[\\/]|\\\\)/i.test(directory)
  const root = `${normalizePath(directory, isWindows).replace(/\/+$/, "")}/`
  // Paths outside of the folder keep their root or "..", so they match nothing in the listing.
  const written = new Set(
    activity.written
      .map(({ path }) => normalizePath(path, isWindows))
      .map((path) => (path.startsWith(root) ? path.slice(root.length) : path))
  )
  const changedInRun = ({ path, modified }: ListedFile) =>
    !isDownload(path) &&
    activity.runs.some(({ start, end }) => start - RUN_SLACK_MS <= modified && modified <= end + RUN_SLACK_MS)
  const generated = listing.filter(
    (file) => written.has(normalizePath(file.path, isWindows)) || (isManaged && changedInRun(file))
  )
  return new Set(generated.map(({ path }) => path))
}

export const isDownload = (path: string) => `${path}/`.startsWith(`${WORKSPACE_DOWNLOAD_FOLDER}/`)

function normalizePath(rawPath: string, isWindows: boolean) {
  const path = isWindows ? rawPath.replaceAll("\\", "/").toLowerCase() : rawPath
  const root = (isWindows ? /^([a-z]:\/|\/\/[^/]+\/[^/]+\/?|\/)/ : /^\//).exec(path)?.[0] ?? ""
  const segments: string[] = []
  for (const segment of path.slice(root.length).split("/")) {
    if (segment === "" || segment === ".") continue
    if (segment !== "..") segments.push(segment)
    else if (segments.length > 0 && segments.at(-1) !== "..") segments.pop()
    else if (!root) segments.push(segment)
  }
  return root + segments.join("/")
}
