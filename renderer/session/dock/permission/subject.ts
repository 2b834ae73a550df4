// What a permission request is about, in the form in which a person can judge it.

import { isRecord } from "#common/json.ts"
import type { PermissionRequest } from "#common/permission.ts"
import { productAsk } from "#renderer/session/dock/permission/product.ts"

const MAX_INPUT_LENGTH = 10_000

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

export function permissionHintKey(request: PermissionRequest) {
  if (request.metadata["isInOwnNetwork"]) return "session.permission.wants.ownNetwork"
  const known = DESCRIBED.find((name) => name === request.permission) ?? productAsk(request)?.purpose
  return known && (`session.permission.wants.${known}` as const)
}

/** The patterns of a command are its pieces: what runs is the whole line, with its pipes and redirections. */
export function permissionSubjects(request: PermissionRequest, title?: string) {
  const product = productAsk(request, title)
  if (product) return product.subjects
  const { permission, patterns, metadata } = request
  const named = patterns.filter((pattern) => pattern !== "*")
  const { command, description, filepath } = metadata
  if (permission === "bash" && typeof command === "string") return [command]
  const detail = { external_directory: command ?? filepath, task: description }[permission]
  return [...new Set([...named, ...(typeof detail === "string" ? [detail] : []), ...scriptedInput(request)])]
}

/** What an "always" would allow beside the request itself: anything of its kind, or what the names begin with. */
export function permissionScope({ always, patterns }: PermissionRequest) {
  if (always.includes("*")) return { key: "session.permission.always.kind", names: [] } as const
  const names = always.filter((rule) => !patterns.includes(rule))
  if (names.length === 0) return { key: "session.permission.always.same", names } as const
  return { key: "session.permission.always.these", names: always.map((rule) => rule.replace(/\*$/, "…")) } as const
}

/** Of a tool that a script calls. That of all others stands on the tool's card. */
function scriptedInput({ metadata: { tool, input } }: PermissionRequest) {
  if (tool === undefined || !isRecord(input) || Object.keys(input).length === 0) return []
  const text = JSON.stringify(input)
  return [text.length > MAX_INPUT_LENGTH ? `${text.slice(0, MAX_INPUT_LENGTH)}…` : text]
}
