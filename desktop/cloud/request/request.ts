// Sends requests for the signed-in account.

import { LOCAL_BACKEND } from "#common/product.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { body, send } from "#desktop/cloud/request/send.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { assertSession, assertSessionOrDiscard, guardResponse } from "#desktop/cloud/session/guard.ts"
import { type CloudSession, currentSession, load, locked } from "#desktop/cloud/session/saved.ts"
import { renewTokens } from "#desktop/cloud/session/tokens.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface RequestOptions {
  /** `FormData` is sent as multipart, anything else as JSON. */
  payload?: unknown
  /** The base address of another service than the backend, as returned by `endpoint`. */
  base?: string | undefined
  timeoutMs?: number | undefined
  signal?: AbortSignal | undefined
  /** The expected account. If another one is signed in, nothing is sent. */
  userID?: string | undefined
}

interface Call extends RequestOptions {
  method: string
  path: string
}

const OTHER_USER = "账号已切换，原会话资料未提交写作"
const NO_FILE = "Quorvel导出未返回文件"
/** Repeating these requests would propose the same edits twice. */
const NEVER_REPEATED = /^POST \/latex\/projects\/[^/]+\/native-tools$/

/** Returns the value of a JSON answer. */
export async function request(cloud: Cloud, method: string, path: string, options: RequestOptions = {}) {
  const call = { ...options, method, path }
  if (!cloud.config.managed) return requestStandalone(cloud, call, body)
  const { response, session } = await requestManaged(cloud, call)
  return readBodyAndCheckSession(cloud, response, session)
}

/** Returns an answer that is a file, with its body unread. */
export async function download(cloud: Cloud, method: string, path: string, options: RequestOptions = {}) {
  const call = { ...options, method, path }
  if (!cloud.config.managed) return requestStandalone(cloud, call, requireFile)
  const { response, session } = await requestManaged(cloud, call)
  if (isFile(response)) return guardResponse(cloud, response, session)
  await readBodyAndCheckSession(cloud, response, session)
  throw new QuorvelError("service", NO_FILE)
}

async function requestManaged(cloud: Cloud, call: Call) {
  const session = await currentSession(cloud, call.signal)
  if (isForOtherUser(call, session)) throw new QuorvelError("account-changed", OTHER_USER)
  const sendWith = (current: CloudSession) => sendAs(cloud, call, current)
  const response = await sendManaged(cloud, session, sendWith, mayRepeat(cloud, call))
  return { response, session }
}

/**
 * Sends a request again if its token was refused and can be renewed. The desktop renews the tokens, so requests can run
 * concurrently. The account is checked after each answer.
 */
export async function sendManaged(
  cloud: Cloud,
  session: CloudSession,
  sendWith: (session: CloudSession) => Promise<Response>,
  canRepeat = true
) {
  const first = await sendWith(session)
  const current = await assertSessionOrDiscard(cloud, first, session)
  if (first.status !== 401 || !canRepeat) return first
  const renewed = await renewRefusedSession(cloud, first, session, current)
  if (!renewed) return first
  const response = await sendWith(renewed)
  await assertSessionOrDiscard(cloud, response, session)
  return response
}

function mayRepeat(cloud: Cloud, { method, path }: Call) {
  if (method === "GET" || method === "HEAD") return true
  return cloud.config.renewRefusedToken !== undefined && !NEVER_REPEATED.test(`${method} ${path}`)
}

/**
 * Returns the session with a new token, with which the refused request can be sent again. `current` is the saved one,
 * which another request may have renewed. Returns undefined if there is no new token.
 */
async function renewRefusedSession(cloud: Cloud, refusal: Response, session: CloudSession, current: CloudSession) {
  let renewed = current
  try {
    if (current.access === session.access && (await cloud.config.renewRefusedToken?.(session.access)))
      renewed = await assertSession(cloud, session)
  } catch (error) {
    discardBody(refusal)
    throw error
  }
  if (renewed.access === session.access) return undefined
  discardBody(refusal)
  return renewed
}

/** Holds the lock during the whole request, so that only one process uses the refresh token. */
function requestStandalone<Result>(cloud: Cloud, call: Call, read: (response: Response) => Promise<Result>) {
  const sendAndRenew = async () => {
    const session = await load(cloud)
    if (isForOtherUser(call, session)) throw new Error(OTHER_USER)
    const first = await sendAs(cloud, call, session)
    if (first.status !== 401 || !session.refresh || NEVER_REPEATED.test(`${call.method} ${call.path}`))
      return read(first)
    discardBody(first)
    return read(await sendAs(cloud, call, await renewTokens(cloud, session)))
  }
  return locked(cloud, sendAndRenew, call.signal)
}

function sendAs(cloud: Cloud, call: Call, { access }: CloudSession) {
  const { method, path, payload, base = cloud.backend, signal, timeoutMs } = call
  const isForm = payload instanceof FormData
  const headers = { Authorization: `Bearer ${access}`, ...(!isForm && { "Content-Type": "application/json" }) }
  const content = isForm || payload === undefined ? payload : JSON.stringify(payload)
  return send(cloud, base + path, { method, headers, body: content, signal }, timeoutMs)
}

async function readBodyAndCheckSession(cloud: Cloud, response: Response, session: CloudSession) {
  // The reasons that the local services give are meant for the user and the model. Those of a cloud may contain
  // anything.
  const value = await body(response, { withReason: cloud.backend === LOCAL_BACKEND })
  await assertSession(cloud, session)
  return value
}

async function requireFile(response: Response) {
  if (isFile(response)) return response
  await body(response)
  throw new Error(NO_FILE)
}

const isForOtherUser = ({ userID }: Call, session: CloudSession) => userID !== undefined && userID !== session.userID

const isFile = ({ ok, headers }: Response) => ok && !headers.get("content-type")?.includes("application/json")
