// Reads and writes the saved sign-in. The main process and the agent server's plugin share the file and its lock.

import { randomUUID } from "node:crypto"
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import type { CloudIdentity } from "#common/cloud/account.ts"
import { isRecord, parseJson } from "#common/json.ts"
import { retryWhileInUse } from "#common/node/file-in-use.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { withLock } from "#desktop/cloud/lock.ts"
import { writePrivateJson } from "#desktop/cloud/private-file.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface SignIn {
  account: string
  userID: string
  access: string
  /** Empty if the service has returned none. */
  refresh: string
}

export interface CloudSession extends SignIn {
  backend: string
  /** Identifies one sign-in of this user. It stays the same when the tokens are renewed. */
  generation?: string
}

const LOCK_WAIT_MS = 25_000

/**
 * Runs work while holding the lock of the saved sign-in. The lock is not re-entrant: most operations take it
 * themselves, except `load` and `status`.
 */
export function locked<Result>(cloud: Cloud, work: () => Promise<Result>, signal?: AbortSignal) {
  const busyError = () => new QuorvelError("locked", "Quorvel凭证正在使用，请稍后重试")
  return withLock(join(cloud.config.directory, "session.lock"), { waitMs: LOCK_WAIT_MS, busyError, signal }, work)
}

/** Needs no lock, because the file is always replaced atomically. */
export async function load(cloud: Cloud): Promise<CloudSession> {
  const text = await retryWhileInUse(() => readFile(sessionFile(cloud), "utf8")).catch((cause: unknown) => {
    throw new QuorvelError("login", "请先在终端运行Quorvel登录命令", { cause })
  })
  const session = parseJson(text)
  if (isSession(session) && session.backend === cloud.backend) return session
  throw new QuorvelError("login", "Quorvel登录凭证无效或后端环境不匹配，请重新登录")
}

/** Returns the session for a request. It waits for a running sign-in or renewal. */
export const currentSession = (cloud: Cloud, signal?: AbortSignal) => locked(cloud, () => load(cloud), signal)

/** The caller must hold the lock. */
export const save = (cloud: Cloud, session: CloudSession) => writePrivateJson(sessionFile(cloud), session)

/** Throws a "login" error if nobody is signed in. */
export async function status(cloud: Cloud): Promise<CloudIdentity> {
  const { account, userID, backend } = await load(cloud)
  return { account, userID, backend }
}

/** Saves a sign-in that was obtained elsewhere. */
export function adopt(cloud: Cloud, { account, userID, access, refresh }: SignIn) {
  return locked(cloud, async () => {
    const saved = await load(cloud).catch(() => undefined)
    const previous = saved?.userID === userID ? saved : undefined
    if (previous?.account === account && previous.access === access && previous.refresh === refresh) return
    const generation = previous?.generation ?? randomUUID()
    await save(cloud, { backend: cloud.backend, account, userID, access, refresh, generation })
  })
}

export const logout = (cloud: Cloud) => locked(cloud, () => rm(sessionFile(cloud), { force: true }))

const sessionFile = (cloud: Cloud) => join(cloud.config.directory, "session.json")

const isSession = (value: unknown): value is CloudSession =>
  isRecord(value) &&
  ["backend", "account", "userID", "access", "refresh"].every((name) => typeof value[name] === "string") &&
  value["access"] !== ""
