// Repairs the summaries of old conversations, whose formats the views can't show.

import { isRecord } from "#common/json.ts"
import type { Message } from "#common/records/message.ts"
import type { FileDiff } from "#common/records/session.ts"

/** Returns the same object if it is valid. */
export function repairMessage(info: Message): Message {
  if (info.role !== "user" || info.summary === undefined) return info
  const { summary: _summary, ...bare } = info
  // Widening to unknown forces the checks below, because stored data may not follow its declared
  // type.
  const summary: unknown = info.summary
  if (!isRecord(summary)) return bare

  // If `diffs` is no array, the new empty one differs from it by identity, which makes the summary
  // invalid below. So a summary with only a body gains `diffs: []`.
  const storedDiffs: unknown[] = Array.isArray(summary["diffs"]) ? summary["diffs"] : []
  const diffs = storedDiffs.filter(isFileDiff)
  const texts = Object.entries({ title: summary["title"], body: summary["body"] })
  const validTexts = texts.filter(([, text]) => typeof text === "string")
  // Absent texts are allowed, but those present must be strings. A title of 3 beside a body gives
  // one valid text out of two, so the summary is rebuilt with the body alone.
  const isValid =
    storedDiffs === summary["diffs"] &&
    diffs.length === storedDiffs.length &&
    validTexts.length === texts.filter(([, text]) => text !== undefined).length
  return isValid ? info : { ...bare, summary: { ...Object.fromEntries(validTexts), diffs } }
}

const isFileDiff = (value: unknown): value is FileDiff & { readonly patch: string } =>
  isRecord(value) &&
  typeof value["file"] === "string" &&
  typeof value["patch"] === "string" &&
  typeof value["additions"] === "number" &&
  typeof value["deletions"] === "number" &&
  statuses.has(value["status"])

/**
 * Undefined is a member so that a diff without a status passes.
 */
const statuses = new Set<unknown>([undefined, "added", "deleted", "modified"])
