// What a permission request is about, in the form in which a person can judge it.

import type { PermissionRequest } from "#common/permission.ts"

const DESCRIBED = [
  "bash",
  "edit",
  "settings",
  "read",
  "glob",
  "grep",
  "lsp",
  "external_directory",
  "webfetch",
  "websearch",
  "task",
  "skill",
  "todowrite",
  "doom_loop",
  "workflow_tool_approval"
] as const

export interface ChangeLine {
  kind: "file" | "gap" | "added" | "removed" | "same"
  text: string
}

export function permissionHintKey({ permission }: PermissionRequest) {
  const known = DESCRIBED.find((name) => name === permission)
  return known && (`session.permission.wants.${known}` as const)
}

/** The patterns of a command are its pieces: what runs is the whole line, with its pipes and redirections. */
export function permissionSubjects({ permission, patterns, metadata }: PermissionRequest) {
  const named = patterns.filter((pattern) => pattern !== "*")
  const { command, description, filepath } = metadata
  if (permission === "bash" && typeof command === "string") return [command]
  const detail = { external_directory: command ?? filepath, task: description }[permission]
  return [...new Set(typeof detail === "string" ? [...named, detail] : named)]
}

/** The lines of a patch without its headers. Files are named only where there are several. */
export function changeLines(patch: unknown) {
  if (typeof patch !== "string") return []
  const lines: ChangeLine[] = []
  let isInHunk = false
  for (const line of patch.split(/\r?\n/)) {
    const file = /^Index: (.*)/.exec(line)?.[1]
    const kind = isInHunk && MARKS[line.charAt(0)]
    if (file) lines.push({ kind: "file", text: file })
    else if (kind) lines.push({ kind, text: line.slice(1) })
    else if (isInHunk && line.startsWith("@@")) lines.push({ kind: "gap", text: "⋯" })
    isInHunk = !file && (isInHunk || line.startsWith("@@"))
  }
  const changes = lines.filter(({ kind }) => kind !== "file")
  return lines.length - changes.length > 1 ? lines : changes
}

const MARKS: Record<string, ChangeLine["kind"]> = { "+": "added", "-": "removed", " ": "same" }
