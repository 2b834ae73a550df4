import { USERNAME } from "#desktop/shell/sidecar/message.ts"

const PROBE_TIMEOUT_MS = 3000

/** Returns whether a server answers. The two server versions use different paths. */
export async function checkHealth(url: string, password: string) {
  const credentials = Buffer.from(`${USERNAME}:${password}`).toString("base64")
  const headers = password ? { authorization: `Basic ${credentials}` } : {}
  for (const path of ["/api/health", "/global/health"]) {
    try {
      const response = await fetch(new URL(path, url), { headers, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) })
      await response.body?.cancel()
      if (response.ok) return true
    } catch {
      // A failed request means that the server doesn't answer.
    }
  }
  return false
}
