// What was obtained for one account is never handed on after a switch to another.

import { QuorvelError } from "#desktop/cloud/error.ts"
import { discard, relay } from "#desktop/cloud/request/stream.ts"
import { type CloudSession, load, status } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** The saved session, whose tokens may be newer, if it is still the snapshot's sign-in. */
export async function assertSession(cloud: Cloud, snapshot: CloudSession) {
  const current = await load(cloud).catch(() => undefined)
  const isSame = (["backend", "userID", "generation"] as const).every((name) => current?.[name] === snapshot[name])
  if (!current || !isSame) throw new QuorvelError("account-changed", "账号已切换，原请求结果未采用")
  return current
}

/** `assertSession` for an answer that has just arrived, which is let go when it may not be used. */
export function admit(cloud: Cloud, response: Response, snapshot: CloudSession) {
  return assertSession(cloud, snapshot).catch((error: unknown) => {
    discard(response)
    throw error
  })
}

/** The same answer, whose body fails at the first chunk after a switch. */
export const guardResponse = (cloud: Cloud, response: Response, snapshot: CloudSession) =>
  relay(response, { check: () => assertSession(cloud, snapshot) })

/** Who is signed in, who has to be the expected user if one is named. */
export async function signedInUser(cloud: Cloud, expected?: string, message = "账号已切换") {
  const { userID } = await status(cloud)
  if (!userID) throw new QuorvelError("login", "请先登录")
  if (expected !== undefined && expected !== userID) throw new QuorvelError("account-changed", message)
  return userID
}

/** Runs work of several steps for whoever is signed in, and fails with the message if that is someone else by its end. */
export async function asOneUser<Result>(cloud: Cloud, message: string, work: (userID: string) => Promise<Result>) {
  const { userID } = await status(cloud)
  const result = await work(userID)
  if ((await status(cloud)).userID !== userID) throw new Error(message)
  return result
}
