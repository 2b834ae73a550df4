import { isRecord } from "#common/json.ts"
import type { Part, StoredMessage } from "#common/message.ts"

/** The absolute paths that the agent's own tools for files have written, each once. What commands write is not known. */
export const writtenFiles = (messages: readonly StoredMessage[]) => [
  ...new Set(messages.flatMap(({ parts }) => parts.flatMap(writtenBy)).filter((path) => typeof path === "string"))
]

function writtenBy(part: Part): readonly unknown[] {
  if (part.type !== "tool" || part.state.status !== "completed") return []
  const { filepath, filediff, files } = part.state.metadata
  if (part.tool === "write") return [filepath]
  if (part.tool === "edit") return isRecord(filediff) ? [filediff["file"]] : []
  if (part.tool !== "apply_patch" || !Array.isArray(files)) return []
  return files.filter(isRecord).flatMap(({ filePath, movePath }) => [filePath, movePath])
}

/** The LaTeX files that tools say to have changed. They lie in no folder, so no snapshot can bring them back. */
export const changedPapers = (messages: readonly StoredMessage[]) => [
  ...new Set(messages.flatMap(({ parts }) => parts.flatMap(papersOf)).filter((path) => typeof path === "string"))
]

function papersOf(part: Part): readonly unknown[] {
  const papers = part.type === "tool" && "metadata" in part.state && part.state.metadata?.["changedPapers"]
  return Array.isArray(papers) ? papers : []
}
