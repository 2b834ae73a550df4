// Extracts which files a session has written from its messages, and merges successive reports.

import { recordOf } from "#common/json.ts"
import type { Message, Part } from "#common/records/message.ts"
import { changedFilesIn } from "#common/tool/changed-files.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"
import { toSessionPath } from "#renderer/session/review/data/change.ts"
import { isDownload } from "#renderer/workbench/files/activity/generated.ts"

const MAX_ENTRIES = 2000

export const sessionFileKey = (owner: string, serverURL: string, directory: string, sessionID: string) =>
  JSON.stringify([owner, serverURL, directory, sessionID])

export function writtenSessionFiles(part: Part): SessionFileActivity["written"] {
  if (part.type !== "tool" || part.state.status !== "completed") return []
  const { input, metadata, time } = part.state
  // In the second runtime, only the arguments of some tools name the file.
  const report = typeof metadata["filepath"] === "string" ? metadata : { ...metadata, filepath: input["filePath"] }
  const paths =
    part.tool === "quorvel_export"
      ? exportedFile(finishedTool(part)?.json())
      : changedFilesIn(part.tool, report).flatMap((file) => (file.isDeleted ? [] : (file.movePath ?? file.path)))
  return paths.map((path) => ({ path, time: time.end }))
}

function exportedFile(result: unknown) {
  const { bytes, path } = recordOf(result)
  return typeof bytes === "number" && bytes > 0 && typeof path === "string" ? [path] : []
}

/**
 * Returns the files that a turn has changed, also those of its commands. The server compares the folder before and after
 * each step, so this doesn't include what the user has saved between them. What was downloaded meanwhile is left out.
 */
export function changedFiles(message: Message, directories: Parameters<typeof toSessionPath>[0]) {
  const diffs = message.role === "user" ? (message.summary?.diffs ?? []) : []
  return diffs
    .filter(({ status }) => status !== "deleted")
    .map(({ file }) => ({ path: toSessionPath(directories, file), time: message.time.created }))
    .filter(({ path }) => !isDownload(path))
}

/** Includes failed commands, because they may have written files before failing. */
export function sessionRuns(part: Part): SessionFileActivity["runs"] {
  if (part.type !== "tool" || (part.tool !== "bash" && part.tool !== "task")) return []
  const { state } = part
  return state.status === "completed" || state.status === "error"
    ? [{ start: state.time.start, end: state.time.end }]
    : []
}

/**
 * A report covers only the loaded messages, so older entries of the same session are kept. Newer ones are not, because
 * the user may have reverted them.
 */
export function mergeActivity(previous: SessionFileActivity | undefined, next: SessionFileActivity) {
  const { since } = next
  const older = previous?.key === next.key && {
    written: previous.written.filter(({ time }) => time < since),
    runs: previous.runs.filter(({ start }) => start < since)
  }
  const reports = older ? [older, next] : [next]
  const writes = reports.flatMap(({ written }) => written).sort((a, b) => a.time - b.time)
  const written = [...new Map(writes.map((write) => [write.path, write])).values()]
  const runs = [...new Map(reports.flatMap(({ runs }) => runs).map((run) => [`${run.start}:${run.end}`, run])).values()]
  return {
    ...next,
    written: written.sort((a, b) => a.time - b.time).slice(-MAX_ENTRIES),
    runs: runs.sort((a, b) => a.start - b.start).slice(-MAX_ENTRIES)
  }
}
