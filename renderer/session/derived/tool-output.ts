import { unwrap } from "solid-js/store"
import { parseJson } from "#common/json.ts"
import type { Part } from "#common/message.ts"

export interface FinishedTool {
  tool: string
  callID: string
  output: string
  metadata: unknown
  /** Parsed at the first call; nothing for an output that is no JSON record or list. */
  json: () => unknown
}

/** By the plain record, which a part keeps in the store; the entry goes when it does. */
const finished = new WeakMap<Part, FinishedTool>()

/** The same object for as long as the output stays the same, so that all readers share one parse. */
export function finishedTool(part: Part): FinishedTool | undefined {
  if (part.type !== "tool" || part.state.status !== "completed") return undefined
  const { output, metadata } = part.state
  const known = finished.get(unwrap(part))
  if (known?.output === output) return known

  let parsed: { value: unknown } | undefined
  const json = () => (parsed ??= { value: /^\s*[[{]/.test(output) ? parseJson(output) : undefined }).value
  const tool = { tool: part.tool, callID: part.callID, output, metadata, json }
  finished.set(unwrap(part), tool)
  return tool
}
