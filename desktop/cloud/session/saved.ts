// The saved sign-in. The main process and the agent server's plugin share its file and its lock.

import { randomUUID } from "node:crypto"
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import type { CloudIdentity } from "#common/cloud/account.ts"
import { whenReleased } from "#common/held.ts"
import { isRecord, parseJson } from "#common/json.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { withLock } from "#desktop/cloud/lock/lock.ts"
import { writePrivateJson } from "#desktop/cloud/private-file.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface SignIn {
  account: string
  userID: string
  access: string
  /** Empty when the service gave none. */
  refresh: string
}

export interface CloudSession extends SignIn {
  backend: string
  /** Names one sign-in of this user, and outlasts its token refreshes. */
  generation?: string
}

const LOCK_WAIT_MS = 25_000

/** Not re-entrant. Most operations take the lock themselves; `load` and `status` don't. */
export function locked<Result>(cloud: Cloud, work: () => Promise<Result>, signal?: AbortSignal) {
  const busy = () => new QuorvelError("locked", "Quorvel凭证正在使用，请稍后重试")
  return withLock(join(cloud.config.directory, "session.lock"), { waitMs: LOCK_WAIT_MS, busy, signal }, work)
}

/** The file is only ever replaced whole, so reading it needs no lock. */
export async function load(cloud: Cloud): Promise<CloudSession> {
  const text = await whenReleased(() => readFile(sessionFile(cloud), "utf8")).catch((cause: unknown) => {
    throw new QuorvelError("login", "请先在终端运行Quorvel登录命令", { cause })
  })
  const session = parseJson(text)
  if (isSession(session) && session.backend === cloud.backend) return session
  throw new QuorvelError("login", "Quorvel登录凭证无效或后端环境不匹配，请重新登录")
}

/** The session to send a request with. It waits for a sign-in or a refresh that is being written. */
export const snapshot = (cloud: Cloud, signal?: AbortSignal) => locked(cloud, () => load(cloud), signal)

/** The caller holds the lock. */
export const save = (cloud: Cloud, session: CloudSession) => writePrivateJson(sessionFile(cloud), session)

/** Fails with "login" when nobody is signed in. */
export async function status(cloud: Cloud): Promise<CloudIdentity> {
  const { account, userID, backend } = await load(cloud)
  return { account, userID, backend }
}

/** Stores a sign-in that was obtained elsewhere. */
export function adopt(cloud: Cloud, { account, userID, access, refresh }: SignIn) {
  return locked(cloud, async () => {
    const saved = await load(cloud).catch(() => undefined)
    const own = saved?.userID === userID ? saved : undefined
    if (own?.account === account && own.access === access && own.refresh === refresh) return
    const generation = own?.generation ?? randomUUID()
    await save(cloud, { backend: cloud.backend, account, userID, access, refresh, generation })
  })
}

export const logout = (cloud: Cloud) => locked(cloud, () => rm(sessionFile(cloud), { force: true }))

const sessionFile = (cloud: Cloud) => join(cloud.config.directory, "session.json")

const isSession = (value: unknown): value is CloudSession =>
  isRecord(value) &&
  ["backend", "account", "userID", "access", "refresh"].every((name) => typeof value[name] === "string") &&
  value["access"] !== ""
