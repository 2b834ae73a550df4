// Lists the writing product's projects and documents, and the modes of its agent.

import { isRecord, optionalText, recordOf, textOf, withoutAbsent } from "#common/json.ts"
import { isPositiveInteger, recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import { type CallOptions, ecosystem } from "#desktop/cloud/capability/call.ts"
import { writingMultiplier } from "#desktop/cloud/gateway/pricing.ts"
import { request } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/**
 * Lists aren't read page by page, so this is the most that a caller asks for.
 */
const MAX_ROWS = 100

/**
 * Skips rows without a text id and name instead of failing, so one odd row doesn't hide the other
 * projects.
 */
export async function writingProjects(cloud: Cloud, options?: CallOptions) {
  const answer = await ecosystem(cloud, "writing.projects", { limit: MAX_ROWS }, options)
  return recordsOf(resourceRows(answer, "projects", "items")).flatMap((row) => {
    const { id, name, description, updated_at, document_count: count } = row
    if (typeof id !== "string" || typeof name !== "string") return []
    // Zero is allowed separately, because an empty project is a valid answer and differs from an
    // unknown count, which is left out.
    const documentCount = isPositiveInteger(count) || count === 0 ? count : undefined
    const optionalFields = withoutAbsent({ updatedAt: optionalText(updated_at), documentCount })
    return [{ id, name, description: textOf(description), ...optionalFields }]
  })
}

/**
 * Lists the documents of one project, or passes no project if the id is undefined. A row may carry
 * its title as "title" or "name"; it is dropped if it has neither, or no id.
 */
export async function writingDocuments(cloud: Cloud, projectID?: string, options?: CallOptions) {
  const answer = await ecosystem(cloud, "writing.documents", { project_id: projectID, limit: MAX_ROWS }, options)
  return recordsOf(resourceRows(answer, "documents", "items")).flatMap((row) => {
    const id = optionalText(row["id"])
    const title = optionalText(row["title"]) ?? optionalText(row["name"])
    if (id === undefined || title === undefined) return []
    const updatedAt = textOf(row["updated_at"])
    return [{ id, title, updatedAt, ...withoutAbsent({ projectID: optionalText(row["project_id"]) }) }]
  })
}

/** Returns the whole record. Its "updated_at" is the version for later changes. */
export async function writingDocument(cloud: Cloud, documentID: string, options?: CallOptions) {
  const answer = recordOf(await ecosystem(cloud, "writing.document", { document_id: documentID }, options))
  // The record may come wrapped in "document" or as the answer itself. Its id must equal the
  // requested one, so that a caller doesn't change one document on the basis of another.
  const document = answer["document"] ?? answer
  if (!isRecord(document) || document["id"] !== documentID) throw new Error("Lambrek文稿格式异常")
  return document
}

/**
 * A missing list of modes is an error, whereas a missing current mode is just left out. This keeps
 * a changed answer from looking like an account without modes.
 */
export async function writingModes(cloud: Cloud, options?: CallOptions) {
  const { writing_mode, available_modes: rows } = recordOf(
    await request(cloud, "GET", "/writing/me/writing-mode", options)
  )
  if (!Array.isArray(rows)) throw new Error("Quorvel档位目录格式异常")
  return { ...withoutAbsent({ current: optionalText(writing_mode) }), modes: recordsOf(rows).flatMap(modeOf) }
}

/**
 * Returns a list of one mode or none, so that flatMap drops rows with an unusable id.
 */
function modeOf(row: Readonly<Record<string, unknown>>) {
  const { id, label, summary, description, coin_multiplier, tokens_per_coin, list_tokens_per_coin } = row
  if (typeof id !== "string" || !/^[a-z\d_-]+$/.test(id)) return []
  // A price that can't be computed is left out, because it would look like "free".
  const multiplierAt = (rate: unknown) =>
    isPositiveInteger(coin_multiplier) && isPositiveInteger(list_tokens_per_coin) && isPositiveInteger(rate)
      ? writingMultiplier({ coin_multiplier, list_tokens_per_coin }, rate)
      : undefined
  // Both multipliers come from the same formula and differ in the rate: the current one uses
  // today's tokens per coin, the other the list rate.
  const multiplier = multiplierAt(tokens_per_coin)
  const listMultiplier = multiplierAt(list_tokens_per_coin)
  // The list price is shown just for a promotion that changes it. If both rates give the same
  // multiplier, there is nothing to compare.
  const hasPromotion = row["promo_applied"] === true && listMultiplier !== multiplier
  const optionalFields = withoutAbsent({
    multiplier,
    list: hasPromotion ? listMultiplier : undefined,
    summary: optionalText(summary)
  })
  // The id stands in for a label that is missing or empty, so a mode can be shown by name in any
  // case.
  return [{ id, name: optionalText(label) || id, description: textOf(description), ...optionalFields }]
}
