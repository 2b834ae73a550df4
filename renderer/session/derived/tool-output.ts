import { unwrap } from "solid-js/store"
import { type JsonRecord, parseJson } from "#common/json.ts"
import type { Part } from "#common/records/message.ts"

export interface FinishedTool {
  tool: string
  callID: string
  input: JsonRecord
  output: string
  metadata: unknown
  /** Parses the output on the first call. Returns undefined unless it is a JSON object or array. */
  json: () => unknown
}

/** Keyed by the unwrapped record, which stays the same object in the store. */
const toolsByPart = new WeakMap<Part, FinishedTool>()

/** Returns the same object while the output doesn't change, so that all callers share the parsed JSON. */
export function finishedTool(part: Part): FinishedTool | undefined {
  if (part.type !== "tool" || part.state.status !== "completed") return undefined
  const { input, output, metadata } = part.state
  const cached = toolsByPart.get(unwrap(part))
  if (cached?.output === output) return cached

  let parsed: { value: unknown } | undefined
  const json = () => (parsed ??= { value: /^\s*[[{]/.test(output) ? parseJson(output) : undefined }).value
  const tool = { tool: part.tool, callID: part.callID, input, output, metadata, json }
  toolsByPart.set(unwrap(part), tool)
  return tool
}
