// The writing project in which the documents of a conversation are created.

import { isRecord, isUUID, optionalText, recordOf } from "#common/json.ts"
import {
  type Conversation,
  conversationPath,
  conversationRecord,
  isConversationID
} from "#desktop/cloud/conversation/record.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { withLock } from "#desktop/cloud/lock.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import { locked } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface DocumentInput {
  userID: string
  backend?: string | undefined
  sessionID?: string | undefined
  /** Takes precedence over the conversation's own project, and doesn't replace it. */
  projectID?: string | undefined
  title: string
  language?: string | undefined
  docType: string
  signal?: AbortSignal | undefined
}

const LOCK = { waitMs: 60_000, unnamedLimitMs: 120_000 }
const CHECK_TIMEOUT_MS = 15_000
const CREATE_TIMEOUT_MS = 30_000
const GONE = new Set([403, 404])

/** Returns the conversation's project, or sets it if `next` is given. There is no way to clear it. */
export async function sessionProject(cloud: Cloud, sessionID: string, next?: string, expected?: string) {
  if (!isConversationID(sessionID)) return undefined
  if (next !== undefined && !isUUID(next)) throw new Error("Lambrek项目编号无效")
  const userID = await signedInUser(cloud, expected, "账号已切换或未登录")
  const record = conversationRecord(cloud, "session-project", { userID, sessionID })
  return locked(cloud, async () => {
    if (next === undefined) return optionalText((await record.read())["projectID"])
    await record.write({ projectID: next })
    return next
  })
}

/** Holds `sessionLock`, so that of two concurrent calls the second one finds the project that the first has made. */
export function createSessionDocument(cloud: Cloud, input: DocumentInput) {
  const { sessionID, projectID } = input
  if (projectID || !sessionID) return post(cloud, input, projectID)
  return sessionLock(cloud, { ...input, sessionID }, () => createInSessionProject(cloud, input, sessionID))
}

/** Hands a draft's project over to the session that the draft has become, unless that session has one. */
export function adoptSessionProject(cloud: Cloud, from: string, to: string, userID: string) {
  return sessionLock(cloud, { userID, sessionID: from }, async () => {
    const projectID = await sessionProject(cloud, from, undefined, userID)
    if (projectID && !(await sessionProject(cloud, to, undefined, userID)))
      await sessionProject(cloud, to, projectID, userID)
  })
}

/**
 * Serializes the creation of documents in a conversation. It must be the outer lock, since `work` runs `locked` for
 * each step.
 */
function sessionLock<Result>(
  cloud: Cloud,
  conversation: Conversation & Pick<DocumentInput, "signal">,
  work: () => Promise<Result>
) {
  const busyError = () => new Error("本对话的Lambrek项目正在新建文稿，请稍后再试")
  const lock = `${conversationPath(cloud, "session-project", conversation)}.lock`
  return withLock(lock, { ...LOCK, busyError, signal: conversation.signal }, work)
}

async function createInSessionProject(cloud: Cloud, input: DocumentInput, sessionID: string) {
  const storedID = await sessionProject(cloud, sessionID, undefined, input.userID)
  const answer = await post(cloud, input, storedID && (await liveProject(cloud, storedID, input)))
  const newID = optionalText(recordOf(recordOf(answer)["document"])["project_id"])
  // A failure here is only logged: the document exists, and the caller needs its id.
  if (newID && newID !== storedID)
    await sessionProject(cloud, sessionID, newID, input.userID).catch((error: unknown) =>
      console.warn("The conversation's project could not be remembered", error)
    )
  return answer
}

async function liveProject(cloud: Cloud, projectID: string, { backend: base, userID, signal }: DocumentInput) {
  const route = `/writing/projects/${encodeURIComponent(projectID)}`
  try {
    const answer = await request(cloud, "GET", route, { base, userID, signal, timeoutMs: CHECK_TIMEOUT_MS })
    const { project } = recordOf(answer)
    return isRecord(project) && !project["deleted_at"] && project["is_archived"] !== true ? projectID : undefined
  } catch (error) {
    if (error instanceof QuorvelError && GONE.has(error.status ?? 0)) return undefined
    throw error
  }
}

/** Creates the document. Without a project id, the backend chooses the project. */
function post(cloud: Cloud, input: DocumentInput, projectID: string | undefined) {
  const { backend: base, userID, signal, title, language = "zh", docType } = input
  const payload = {
    title,
    language,
    doc_type: docType,
    ...(docType === "spreadsheet" && { content_json: emptyWorkbook(title) }),
    ...(projectID && { project_id: projectID })
  }
  return request(cloud, "POST", "/writing/documents", { payload, base, userID, signal, timeoutMs: CREATE_TIMEOUT_MS })
}

const emptyWorkbook = (name: string) => ({
  id: "workbook",
  name,
  sheetOrder: ["sheet1"],
  sheets: { sheet1: { id: "sheet1", name: "Sheet1", rowCount: 1000, columnCount: 26, cellData: {} } }
})
