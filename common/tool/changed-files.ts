// Which files a call has changed, from the metadata that file tools return. Undo, the files panel and warnings rely on it.

import { isRecord } from "#common/json.ts"
import { builtInToolName, findAgentTool } from "#common/tool/agent-tools.ts"

interface ChangedFile {
  readonly path: string
  /** Its new path, if it was moved. */
  readonly movePath?: string
  readonly isDeleted: boolean
}

/** A tool that changes several files returns them as `files`. Those with another permission than "edit" change none. */
export function changedFilesIn(tool: string, metadata: unknown): readonly ChangedFile[] {
  if (findAgentTool(builtInToolName(tool) ?? "")?.permission !== "edit" || !isRecord(metadata)) return []
  const { filepath, filediff, files } = metadata
  const only = isRecord(filediff) ? filediff["file"] : filepath
  const entries = Array.isArray(files) && !isRecord(filediff) ? files : [{ filePath: only }]
  return entries.filter(isRecord).flatMap(({ filePath, movePath, type }) => {
    if (typeof filePath !== "string") return []
    return { path: filePath, ...(typeof movePath === "string" && { movePath }), isDeleted: type === "delete" }
  })
}
