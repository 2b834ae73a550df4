// Guards against a change of the account: data that was requested for one account must never be returned for another.

import { messageText } from "#common/native/message-text.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { discardBody, watchBody } from "#desktop/cloud/request/stream.ts"
import { type CloudSession, load, status } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** Returns the saved session if it is still the same sign-in. Its tokens may be newer than the snapshot's. */
export async function assertSession(cloud: Cloud, snapshot: CloudSession) {
  const current = await load(cloud).catch(() => undefined)
  const isSame = (["backend", "userID", "generation"] as const).every((name) => current?.[name] === snapshot[name])
  if (!current || !isSame) throw new QuorvelError("account-changed", "账号已切换，原请求结果未采用")
  return current
}

/** Runs `assertSession` after a response has arrived, and discards the response if that fails. */
export function assertSessionOrDiscard(cloud: Cloud, response: Response, snapshot: CloudSession) {
  return assertSession(cloud, snapshot).catch((error: unknown) => {
    discardBody(response)
    throw error
  })
}

/** Returns the same response. Its body fails at the first chunk after a change of the account. */
export const guardResponse = (cloud: Cloud, response: Response, snapshot: CloudSession) =>
  watchBody(response, { check: () => assertSession(cloud, snapshot) })

/** Returns the id of the signed-in user. Throws if that isn't the expected one. */
export async function signedInUser(cloud: Cloud, expected?: string, message = "账号已切换") {
  const { userID } = await status(cloud)
  if (!userID) throw new QuorvelError("login", messageText("cloud.signInFirst"))
  if (expected !== undefined && expected !== userID) throw new QuorvelError("account-changed", message)
  return userID
}

/** Runs work with several steps. Throws the message if another account is signed in at the end. */
export async function runAsOneUser<Result>(cloud: Cloud, message: string, work: (userID: string) => Promise<Result>) {
  const { userID } = await status(cloud)
  const result = await work(userID)
  if ((await status(cloud)).userID !== userID) throw new Error(message)
  return result
}
