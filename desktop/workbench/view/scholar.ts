// Validates the state of a roundtable, which is shown in the chat product's page while the agent runs it.

import { isRecord, isUUID, type JsonRecord, textOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { ScholarPreview } from "#desktop/workbench/injected/contract.ts"

const STATUSES = ["pending", "running", "completed", "failed", "interrupted"] as const
const MAX_INTERJECTIONS = 32
const MAX_SPEAKERS = 16

/** Returns undefined if the value is not a roundtable's state. */
export function readScholarPreview(value: unknown): ScholarPreview | undefined {
  if (!isRecord(value)) return undefined
  const { conversation_id, run_id, topic, answer } = value
  const status = STATUSES.find((known) => known === value["status"])
  if (!isUUID(conversation_id) || !status) return undefined
  return {
    conversation_id,
    ...(typeof run_id === "string" && /^[\w-]{8,64}$/.test(run_id) && { run_id }),
    status,
    topic: cut(topic, 4000),
    answer: cut(answer, 12_000),
    interjections: recordsOf(value["interjections"]).slice(-MAX_INTERJECTIONS).flatMap(readInterjection),
    speakers: recordsOf(value["speakers"]).slice(-MAX_SPEAKERS).flatMap(readSpeaker)
  }
}

function readInterjection({ message_id, text, before_turn }: JsonRecord): ScholarPreview["interjections"] {
  if (!message_id || typeof message_id !== "string" || typeof text !== "string" || !isTurn(before_turn)) return []
  return [{ message_id: cut(message_id, 100), text: cut(text, 2000), before_turn }]
}

function readSpeaker({ turn, name, content, live }: JsonRecord): ScholarPreview["speakers"] {
  return isTurn(turn) ? [{ turn, name: cut(name, 200), content: cut(content, 4000), live: live === true }] : []
}

const isTurn = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
const cut = (value: unknown, length: number) => textOf(value).slice(0, length)
