// The reviews of one document, oldest first. Two windows or processes can't begin two of them at once.

import { readFile, rename, stat } from "node:fs/promises"
import { isReviewRunning, type ManuscriptReviewRecord, REVIEW_PHASES, type ReviewPhase } from "#common/cloud/review.ts"
import { whenReleased } from "#common/held.ts"
import { isRecord, parseJson } from "#common/json.ts"
import { keyedPath } from "#desktop/cloud/conversation/record.ts"
import { errorCode, writePrivateJson } from "#desktop/cloud/private-file.ts"
import { isReviewID, reviewBase } from "#desktop/cloud/review/product.ts"
import { locked } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export type ReviewKind = "word" | "latex"
export type ReviewStore = ReturnType<typeof wordReviewStore>

/** After this time, what the product does not know of will not come. */
export const GIVE_UP_AFTER_MS = 24 * 60 * 60 * 1000

type KnownID = "projectID" | "parseTaskID" | "taskID"

/** What a review must have been given by the product to be in a phase. */
const KNOWN: Partial<Record<ReviewPhase, readonly KnownID[]>> = {
  parsing: ["projectID", "parseTaskID"],
  submitting: ["projectID", "parseTaskID"],
  reviewing: ["projectID", "taskID"],
  completed: ["projectID", "taskID"]
}
const UNREADABLE = "审稿记录无法核对，请保留记录并重试查询"

export function wordReviewStore(cloud: Cloud, accountID: string, documentID: string, kind: ReviewKind = "word") {
  const scope = { backend: cloud.backend, orrinford: reviewBase(cloud) ?? "", accountID, documentID }
  const file = `${keyedPath(cloud.config.directory, `${kind}-review`, Object.values(scope))}.json`
  const isOwn = (record: ManuscriptReviewRecord) =>
    Object.entries(scope).every(([name, value]) => record[name as keyof typeof scope] === value)

  async function read(): Promise<ManuscriptReviewRecord[]> {
    let text: string
    try {
      text = await whenReleased(() => readFile(file, "utf8"))
    } catch (error) {
      if (errorCode(error) === "ENOENT") return []
      throw error
    }
    const records = parseJson(text)
    // Never written over: it may be all that tells of a review that was paid for.
    if (!Array.isArray(records) || !records.every((record) => isValid(record) && isOwn(record)))
      throw new Error(UNREADABLE)
    return records
  }

  /** Such records are kept, but by then nothing that they may tell of stands in the way of a new review. */
  async function setAside(error: unknown): Promise<ManuscriptReviewRecord[]> {
    const isUnreadable = error instanceof Error && error.message === UNREADABLE
    if (!isUnreadable || Date.now() - (await stat(file)).mtimeMs < GIVE_UP_AFTER_MS) throw error
    await rename(file, `${file}.${Date.now()}`)
    return []
  }

  return {
    key: file,
    scope,
    read,
    /** The review that this request has begun before, or one that is running, goes before a new one. */
    admit: (record: ManuscriptReviewRecord) =>
      locked(cloud, async () => {
        const records = await read().catch(setAside)
        const same = records.find(({ requestID }) => requestID === record.requestID)
        if (same && (same.goal !== record.goal || same.sourceVersion !== record.sourceVersion))
          throw new Error("请求编号已用于其他审稿参数")
        const last = records.at(-1)
        const earlier = same ?? (last && isReviewRunning(last) ? last : undefined)
        if (earlier) return { record: earlier, created: false }
        await writePrivateJson(file, [...records, record])
        return { record, created: true }
      }),
    save: (record: ManuscriptReviewRecord) =>
      locked(cloud, async () => {
        const records = await read()
        const index = records.findIndex(({ requestID }) => requestID === record.requestID)
        // Without a record a paid step could run twice.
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
    (KNOWN[phase] ?? []).every((name) => value[name] !== undefined)
  )
}
