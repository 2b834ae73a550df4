// Writes a line for each request of a page. The browser's own network log can't be switched on while it runs.

import { open } from "node:fs/promises"
import type { Writable } from "node:stream"
import type { Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import type { RequestDetails } from "#desktop/host/session/web-request.ts"

let log: { file: Writable; bytesLeft: number } | undefined

export const netLog = {
  get currentlyLogging() {
    return log !== undefined
  },
  async startLogging(path, options) {
    if (log) throw new Error("There is already a net log running")
    const file = (await open(path, "w", 0o600)).createWriteStream().on("error", logFailure("write the net log"))
    log = { file, bytesLeft: options?.maxFileSize ?? Infinity }
  },
  async stopLogging() {
    if (!log) throw new Error("No net log in progress")
    const { file } = log
    log = undefined
    await new Promise((written) => file.end(written))
  }
} satisfies Like<Electron.NetLog>

export function logRequest(request: RequestDetails & { statusCode?: number }, error: string | undefined): void {
  const url = log && URL.parse(request.url)
  if (!log || !url?.host) return
  const { method, statusCode, timestamp } = request
  // Queries and user names may contain secrets.
  const address = `${url.protocol}//${url.host}${url.pathname}`
  const entry = {
    time: new Date(timestamp),
    method,
    url: address,
    statusCode,
    error,
    durationMs: Date.now() - timestamp
  }
  const line = `${JSON.stringify(entry)}\n`
  log.bytesLeft -= line.length
  if (log.bytesLeft >= 0) log.file.write(line)
}
