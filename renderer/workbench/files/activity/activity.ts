// What the parts of a session say about files, and how successive reports of that add up.

import { isRecord } from "#common/json.ts"
import type { Part } from "#common/message.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"

const MAX_ENTRIES = 2000

export const sessionFileKey = (owner: string, serverURL: string, directory: string, sessionID: string) =>
  JSON.stringify([owner, serverURL, directory, sessionID])

export function writtenSessionFiles(part: Part): SessionFileActivity["written"] {
  if (part.type !== "tool" || part.state.status !== "completed") return []
  const { input, metadata, time } = part.state
  const paths = writers.get(part.tool)?.({ input, metadata, json: () => finishedTool(part)?.json() }) ?? []
  return paths.filter(isText).map((path) => ({ path, time: time.end }))
}

/** A command that failed may have written files before it did. */
export function sessionRuns(part: Part): SessionFileActivity["runs"] {
  if (part.type !== "tool" || (part.tool !== "bash" && part.tool !== "task")) return []
  const { state } = part
  return state.status === "completed" || state.status === "error"
    ? [{ start: state.time.start, end: state.time.end }]
    : []
}

/**
 * A report covers only the messages that are loaded, so what an earlier one of the same session said of the time before
 * them is kept. The user may have taken back what it said of later.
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

type Writer = (call: { input: unknown; metadata: unknown; json: () => unknown }) => unknown[]

/** The paths that each tool has written; whatever is no text among them is dropped. */
const writers = new Map(
  Object.entries<Writer>({
    write: ({ input, metadata }) => [[member(metadata, "filepath"), member(input, "filePath")].find(isText)],
    edit: ({ input, metadata }) => [
      [member(member(metadata, "filediff"), "file"), member(input, "filePath")].find(isText)
    ],
    quorvel_export({ json }) {
      const bytes = member(json(), "bytes")
      return typeof bytes === "number" && bytes > 0 ? [member(json(), "path")] : []
    },
    apply_patch({ metadata }) {
      const files = member(metadata, "files")
      return (Array.isArray(files) ? files : [])
        .filter((file) => member(file, "type") !== "delete")
        .map((file) => [member(file, "movePath"), member(file, "filePath")].find(isText))
    }
  })
)

const member = (value: unknown, name: string) => (isRecord(value) ? value[name] : undefined)

const isText = (value: unknown) => typeof value === "string"
