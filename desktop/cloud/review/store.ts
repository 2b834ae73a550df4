// Stores the reviews of one document, oldest first. A lock keeps windows and processes from starting two reviews at
// once.

import { readFile, rename, stat } from "node:fs/promises"
import { isReviewRunning, type ManuscriptReviewRecord, REVIEW_PHASES, type ReviewPhase } from "#common/cloud/review.ts"
import { isRecord, parseJson } from "#common/json.ts"
import { retryWhileInUse } from "#common/node/file-in-use.ts"
import { keyedPath } from "#desktop/cloud/conversation/record.ts"
import { errorCode, writePrivateJson } from "#desktop/cloud/private-file.ts"
import { isReviewID, reviewBase } from "#desktop/cloud/review/product.ts"
import { locked } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export type ReviewKind = "word" | "latex"
export type ReviewStore = ReturnType<typeof wordReviewStore>

/** A task that the product hasn't listed by then is given up. */
export const GIVE_UP_AFTER_MS = 24 * 60 * 60 * 1000

type IDName = "projectID" | "parseTaskID" | "taskID"

/** The ids that a review must have in each phase. */
const REQUIRED_IDS: Partial<Record<ReviewPhase, readonly IDName[]>> = {
  parsing: ["projectID", "parseTaskID"],
  submitting: ["projectID", "parseTaskID"],
  reviewing: ["projectID", "taskID"],
  completed: ["projectID", "taskID"]
}

class UnreadableError extends Error {
  override readonly message = "审稿记录无法核对，请保留记录并重试查询"
}

export function wordReviewStore(cloud: Cloud, accountID: string, documentID: string, kind: ReviewKind = "word") {
  const scope = { backend: cloud.backend, orrinford: reviewBase(cloud) ?? "", accountID, documentID }
  const file = `${keyedPath(cloud.config.directory, `${kind}-review`, Object.values(scope))}.json`
  const isInScope = (record: ManuscriptReviewRecord) =>
    Object.entries(scope).every(([name, value]) => record[name as keyof typeof scope] === value)

  async function read(): Promise<ManuscriptReviewRecord[]> {
    let text: string
    try {
      text = await retryWhileInUse(() => readFile(file, "utf8"))
    } catch (error) {
      if (errorCode(error) === "ENOENT") return []
      throw error
    }
    const records = parseJson(text)
    // Invalid records are never overwritten, because they may be the only trace of a review that was paid for.
    if (!Array.isArray(records) || !records.every((record) => isValid(record) && isInScope(record)))
      throw new UnreadableError()
    return records
  }

  /** Renames a file with invalid records after a day. By then, any review in it has ended, so a new one may start. */
  async function archiveUnreadable(error: unknown): Promise<ManuscriptReviewRecord[]> {
    if (!(error instanceof UnreadableError) || Date.now() - (await stat(file)).mtimeMs < GIVE_UP_AFTER_MS) throw error
    await rename(file, `${file}.${Date.now()}`)
    return []
  }

  return {
    key: file,
    scope,
    read,
    /**
     * Adds the review, unless the request has already started one or another one is running. Then that one is returned.
     */
    admit: (record: ManuscriptReviewRecord) =>
      locked(cloud, async () => {
        const records = await read().catch(archiveUnreadable)
        const sameRequest = records.find(({ requestID }) => requestID === record.requestID)
        if (sameRequest && (sameRequest.goal !== record.goal || sameRequest.sourceVersion !== record.sourceVersion))
          throw new Error("请求编号已用于其他审稿参数")
        const last = records.at(-1)
        const existing = sameRequest ?? (last && isReviewRunning(last) ? last : undefined)
        if (existing) return { record: existing, created: false }
        await writePrivateJson(file, [...records, record])
        return { record, created: true }
      }),
    save: (record: ManuscriptReviewRecord) =>
      locked(cloud, async () => {
        const records = await read()
        const index = records.findIndex(({ requestID }) => requestID === record.requestID)
        // Throws instead of adding the record, because a step that costs money could otherwise run twice.
        if (index < 0) throw new Error("The record of a review has gone")
        await writePrivateJson(file, records.with(index, record))
      })
  }
}

function isValid(value: unknown): value is ManuscriptReviewRecord {
  if (!isRecord(value)) return false
  const { requestID, title, sourceVersion, goal, createdAt } = value
  const phase = REVIEW_PHASES.find((name) => name === value["phase"])
  const isText = (text: unknown): text is string => typeof text === "string"
  return (
    phase !== undefined &&
    isText(requestID) &&
    /^[\da-f-]{36}$/i.test(requestID) &&
    isText(title) &&
    isText(sourceVersion) &&
    sourceVersion !== "" &&
    isText(goal) &&
    goal.trim() !== "" &&
    isText(createdAt) &&
    !Number.isNaN(Date.parse(createdAt)) &&
    ["projectID", "parseTaskID", "taskID"].every((name) => value[name] === undefined || isReviewID(value[name])) &&
    (REQUIRED_IDS[phase] ?? []).every((name) => value[name] !== undefined)
  )
}
