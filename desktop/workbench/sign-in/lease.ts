// A lock for refreshing the session, because a refresh token can be used only once. The desktop and the web products
// share it as a lease in a cookie.

import { randomInt } from "node:crypto"
import { parseJson, recordOf } from "#common/json.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { randomSuffix, type SharedCookies } from "#desktop/workbench/sign-in/cookies.ts"

type LeaseCookie = SharedCookies["lease"]

const LEASE_MS = 15_000
const RENEWAL_MS = 5000
const WAIT_TIMEOUT_MS = 30_000
const RETRY_MS = 250
const CONFIRMATION_MS = 80

export async function withRefreshLock<Value>(cookie: LeaseCookie, work: () => Promise<Value>) {
  const owner = `desktop:${Date.now()}:${randomSuffix()}`
  const deadline = Date.now() + WAIT_TIMEOUT_MS
  while (!(await claim(cookie, owner))) {
    await pause(RETRY_MS)
    if (Date.now() >= deadline) throw new Error("Refresh lock timeout")
  }
  const renewal = setInterval(
    () => void writeLease(cookie, owner).catch(logFailure("auth", "failed to renew the refresh lease")),
    RENEWAL_MS
  )
  try {
    return await work()
  } finally {
    clearInterval(renewal)
    await release(cookie, owner).catch(logFailure("auth", "failed to release the refresh lease"))
  }
}

/**
 * Cookies have no compare-and-set, so this writes the lease and checks after a pause whether another client replaced
 * it.
 */
async function claim(cookie: LeaseCookie, owner: string) {
  if ((await readLease(cookie)).expiresAt > Date.now()) return false
  await writeLease(cookie, owner)
  await pause(CONFIRMATION_MS + randomInt(CONFIRMATION_MS))
  return (await readLease(cookie)).owner === owner
}

function writeLease(cookie: LeaseCookie, owner: string) {
  const expiresAt = Date.now() + LEASE_MS
  return cookie.write(JSON.stringify({ owner, expiresAt }), expiresAt)
}

async function release(cookie: LeaseCookie, owner: string) {
  if ((await readLease(cookie)).owner === owner) await cookie.remove()
}

async function readLease(cookie: LeaseCookie) {
  const { owner, expiresAt } = recordOf(parseJson((await cookie.read()) ?? ""))
  return { owner, expiresAt: Number(expiresAt) || 0 }
}

const pause = (delayMs: number) => new Promise((resolve) => setTimeout(resolve, delayMs))
