// Reads the state of a conversation with simulated scholars from its tool call, and the URL of its page.

import { isUUID, type JsonRecord, listOf, recordOf, textOf } from "#common/json.ts"
import type { ProductLocation } from "#common/product.ts"
import type { ToolPart } from "#common/records/message.ts"
import type { ScholarOpenEvent } from "#renderer/platform/event/tool.ts"
import { metadataOf } from "#renderer/timeline/tool/call.ts"

const MAX_SCHOLARS = 8
const MAX_TOPIC_LENGTH = 4000

export const isScholarTool = (tool: string) => tool === "quorvel_scholar_chat" || tool === "quorvel_scholar_roundtable"

/** Whether the conversation has ended without its conclusion. Its call counts as completed. */
export const hasBrokenOff = (tool: string, output: unknown) =>
  isScholarTool(tool) && ["failed", "interrupted"].includes(textOf(recordOf(output)["status"]))

/** Returns undefined before the conversation has started. */
export function scholarEvent(part: ToolPart): ScholarOpenEvent | undefined {
  const { id, sessionID, tool, state } = part
  const reported = recordOf(metadataOf(part)["quorvel_scholar"])
  const preview = { ...reported, status: statusOf(reported, state.status === "completed" || state.status === "error") }
  const location = scholarLocation(tool, state.input, preview)
  return location && { location, sessionID, operationID: id, topic: textOf(state.input["topic"]), preview }
}

/** `outcome` is the call's output, or its latest progress. */
export function scholarLocation(tool: string, input: JsonRecord, outcome: unknown): ProductLocation | undefined {
  const result = recordOf(outcome)
  const conversation = result["conversation_id"]
  if (!isScholarTool(tool) || !isUUID(conversation)) return undefined
  if (tool === "quorvel_scholar_chat") return { id: "chat", path: `/chat/${conversation}` }
  if (!isUnderWay(result)) return { id: "chat", path: `/scholar/roundtable?c=${conversation}` }

  const scholars = listOf(input["scholar_ids"])
  const rounds = Number(input["rounds"] ?? 2)
  if (scholars.length === 0 || scholars.length > MAX_SCHOLARS || !scholars.every(isUUID)) return undefined
  const query = new URLSearchParams({
    ids: scholars.join(),
    topic: textOf(input["topic"]).slice(0, MAX_TOPIC_LENGTH),
    rounds: String(Math.min(Math.max(rounds || 2, 1), 100)),
    agent_running: "1"
  })
  return { id: "chat", path: `/scholar/roundtable?${query}` }
}

/** A conversation has the status "interrupted" until its first message. One whose call was aborted must get it too. */
function statusOf(talk: JsonRecord, hasEnded: boolean) {
  if (hasEnded && isUnderWay(talk)) return "interrupted"
  return !hasEnded && talk["status"] === "interrupted" ? "pending" : talk["status"]
}

const isUnderWay = ({ status }: JsonRecord) => status === "running" || status === "pending"
