// Checks whether servers respond. The page shares a cache of the results.

import { type Accessor, createEffect, onCleanup } from "solid-js"
import type { ServerEntry } from "#common/client/client.ts"
import { sleep } from "#common/client/event-stream.ts"
import type { Fields } from "#common/client/url.ts"
import { isRecord } from "#common/json.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { accessKey, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import { type Fetch, readRecord } from "#renderer/sync/server/request.ts"

export interface HealthStatus {
  readonly healthy: boolean
  readonly version?: string
  /** The server has answered, but doesn't accept the user name and password. */
  readonly isRefused?: boolean
}

const TIMEOUT_MS = 30_000
const RETRIES = 2
const RETRY_DELAY_MS = 100
const CACHE_MS = 750
const POLL_MS = 10_000

/** Polls the servers. The result has no entry for a server until its first check has ended. */
export function useServerHealth(servers: Accessor<readonly ServerConnection[]>, enabled: Accessor<boolean>) {
  const check = useCheckServerHealth()
  const [health, update] = createState<Record<ServerKey, HealthStatus | undefined>>({})

  createEffect(() => {
    const targets = new Map(enabled() ? servers().map((one) => [ServerConnection.key(one), { ...one.http }]) : [])
    update((draft) => {
      for (const key of Object.keys(draft)) if (!targets.has(key)) delete draft[key]
    })
    if (targets.size === 0) return

    let isStopped = false
    async function poll(key: ServerKey, server: ServerEntry) {
      const status = { ...(await check(server)) }
      if (!isStopped) update((draft) => (draft[key] ? overwrite(draft[key], status) : (draft[key] = status)))
    }
    const pollAll = () => targets.forEach((server, key) => void poll(key, server))
    const timer = setInterval(pollAll, POLL_MS)
    pollAll()
    onCleanup(() => {
      isStopped = true
      clearInterval(timer)
    })
  })

  return health
}

const healthCache = new Map<string, { fetch: Fetch; status: Promise<HealthStatus>; expires: number }>()

export function useCheckServerHealth() {
  const { fetch } = usePlatform()
  return (server: ServerEntry) => shareHealthCheck(server, fetch)
}

/** Concurrent callers share one check. Its result is cached for a short time. */
export function shareHealthCheck(server: ServerEntry, fetch: Fetch) {
  for (const [key, { expires }] of healthCache) if (expires <= performance.now()) healthCache.delete(key)
  const known = healthCache.get(accessKey(server))
  if (known?.fetch === fetch) return known.status
  const status = checkServerHealth(server, fetch).finally(() => (entry.expires = performance.now() + CACHE_MS))
  const entry: { fetch: Fetch; status: Promise<HealthStatus>; expires: number } = { fetch, status, expires: Infinity }
  healthCache.set(accessKey(server), entry)
  return entry.status
}

/** The servers that only have the older route. With the newer one, the browser would log a 404 for each poll. */
const firstGeneration = new Set<string>()

/** Never rejects. The time limit includes all retries. */
export async function checkServerHealth(server: ServerEntry, fetch: Fetch, timeoutMs = TIMEOUT_MS) {
  const signal = AbortSignal.timeout(timeoutMs)
  for (let attempt = 0; !signal.aborted; attempt++) {
    if (!firstGeneration.delete(server.url)) {
      const second = await readRecord(server, "/api/health", { fetch, signal })
      if (typeof second.record?.["healthy"] === "boolean") return healthStatus(second.record)
      if (isRefusal(second)) return { healthy: false, isRefused: true }
      if (signal.aborted) break
    }
    const first = await readRecord(server, "/global/health", { fetch, signal })
    if (first.record) {
      firstGeneration.add(server.url)
      return healthStatus(first.record)
    }
    if (isRefusal(first)) return { healthy: false, isRefused: true }
    if (attempt === RETRIES || !isRetryableTransportError(first.error)) break
    await sleep(RETRY_DELAY_MS * (attempt + 1), signal)
  }
  return healthStatus({})
}

/** A server's own pages get another status, because the browser would forget the password after a 401. */
const isRefusal = ({ status, error }: { status?: number | undefined; error?: unknown }) =>
  status === 401 || (isRecord(error) && error["name"] === "OutdatedPassword")

const healthStatus = ({ healthy, version }: Fields): HealthStatus => ({
  healthy: healthy === true,
  ...(typeof version === "string" && { version })
})

/** An error response of the server isn't an Error, and is not retried. */
function isRetryableTransportError(error: unknown) {
  if (!(error instanceof Error) || error.name === "AbortError" || error.name === "TimeoutError") return false
  return error instanceof TypeError || /network|fetch|econnreset|econnrefused|enotfound|timedout/i.test(error.message)
}
