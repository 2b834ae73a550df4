// An HTTP server on loopback for the agent's plugin. It accepts a command of the browser tool, waits until the window
// with the agent's conversation claims it, and runs it there. It also renews the account's token.

import { randomBytes, timingSafeEqual } from "node:crypto"
import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import { isRecord } from "#common/json.ts"
import { KEEP_ALIVE_BUFFER_MS } from "#common/network/keep-alive.ts"
import { sleep } from "#desktop/browser/automation/wait.ts"
import { type BrowserCommand, browserCommand } from "#desktop/browser/bridge/command.ts"
import { logFailure } from "#desktop/shell/log/log.ts"

/** The part of `BrowserWindow` that is used here. */
interface Claimant {
  isDestroyed(): boolean
}

interface Entry<Window> {
  command: BrowserCommand
  expires: number
  isRunning: boolean
  window?: Window
}

type RunCommand<Window> = (window: Window, command: BrowserCommand, signal: AbortSignal) => Promise<object>
/** Returns whether the user is still signed in. */
type RenewToken = (refusedToken: string) => Promise<boolean>
type BrowserBridge = Awaited<ReturnType<typeof createBrowserBridge<Electron.BrowserWindow>>>

const MAX_BODY_BYTES = 524_288
const MAX_ENTRIES = 32
const LIFETIME_MS = 120_000
const CLAIM_MS = 15_000
const POLL_MS = 50

/**
 * Starts the bridge in the background. If this fails, the agent has no browser tool, and a question whose token is
 * refused fails.
 */
export function startBrowserBridge(run: RunCommand<Electron.BrowserWindow>, renewToken: RenewToken) {
  let bridge: BrowserBridge | undefined
  const started = createBrowserBridge(run, renewToken).then(
    (created) => void (bridge = created),
    logFailure("research-browser", "failed to start the bridge")
  )
  return {
    started,
    /** The environment variables for the agent server. Empty until the bridge has started. */
    environment: (): Record<string, string> =>
      bridge ? { QUORVEL_BROWSER_URL: bridge.endpoint, QUORVEL_BROWSER_TOKEN: bridge.token } : {},
    claim: (window: Electron.BrowserWindow, id: string) => bridge?.claim(window, id) ?? false,
    opening: (window: Electron.BrowserWindow) => bridge?.opening(window),
    close: () => bridge?.close()
  }
}

export async function createBrowserBridge<Window extends Claimant>(run: RunCommand<Window>, renewToken: RenewToken) {
  const token = randomBytes(32).toString("hex")
  const entries = new Map<string, Entry<Window>>()
  const busyWindows = new Set<Window>()
  const limits = { requestTimeout: LIFETIME_MS, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS }
  const server = createServer(limits, (request, response) => void serve(request, response))
  server.listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  if (address === null || typeof address === "string") throw new Error("Browser bridge unavailable")

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const disconnected = new AbortController()
    response.once("close", () => response.writableFinished || disconnected.abort())
    const send = (status: number, answer: object) => {
      if (disconnected.signal.aborted) return
      response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" })
      response.end(JSON.stringify(answer))
    }
    try {
      if (!isFromAgentTool(request, token)) return send(403, { error: "Forbidden" })
      send(200, await answer(request.url, await readBody(request), disconnected.signal))
    } catch (error) {
      send(400, { error: (error instanceof Error && error.message) || "Browser request failed" })
    }
  }

  async function answer(path: string | undefined, body: unknown, signal: AbortSignal) {
    for (const [id, entry] of entries) if (hasExpired(entry)) entries.delete(id)
    if (path === "/prepare") return prepare(browserCommand(body))
    if (path === "/execute" && isRecord(body) && typeof body["id"] === "string") return execute(body["id"], signal)
    if (path === "/renew-token" && isRecord(body) && typeof body["token"] === "string")
      return { isSignedIn: await renewToken(body["token"]) }
    throw new Error("Unknown request")
  }

  function prepare(command: BrowserCommand) {
    if (entries.has(command.id) || entries.size >= MAX_ENTRIES) throw new Error("Browser request busy")
    entries.set(command.id, { command, expires: Date.now() + LIFETIME_MS, isRunning: false })
    return {}
  }

  /** Runs a command. It can't be repeated, even if it fails. */
  async function execute(id: string, signal: AbortSignal) {
    const entry = entries.get(id)
    if (!entry || entry.isRunning) throw new Error("Browser request expired")
    entry.isRunning = true
    try {
      const window = await waitForClaim(entry, signal)
      if (busyWindows.has(window)) throw new Error("研究浏览器正在执行另一项操作，请等待完成")
      busyWindows.add(window)
      return await run(window, entry.command, signal).finally(() => busyWindows.delete(window))
    } finally {
      entries.delete(id)
    }
  }

  async function waitForClaim(entry: Entry<Window>, signal: AbortSignal) {
    const end = Date.now() + CLAIM_MS
    while (!entry.window && Date.now() < end) await sleep(POLL_MS, signal)
    if (entry.window && !entry.window.isDestroyed()) return entry.window
    throw new Error("请打开当前对话，让研究浏览器在右侧显示后重试")
  }

  return {
    endpoint: `http://127.0.0.1:${address.port}`,
    token,
    /** Assigns a command to the window. Returns false if another window has claimed it before. */
    claim(window: Window, id: string) {
      const entry = entries.get(id)
      if (!entry || Date.now() > entry.expires || (entry.window && entry.window !== window)) return false
      entry.window = window
      return true
    },
    /** Returns the address that a command will open in the window. */
    opening: (window: Window) =>
      [...entries.values()].find((entry) => entry.window === window && entry.command.action === "open")?.command.url,
    close() {
      entries.clear()
      server.close().closeAllConnections()
    }
  }
}

const hasExpired = ({ expires, isRunning }: Entry<unknown>) => !isRunning && Date.now() > expires

/** Whether the request comes from the agent's tool. Those of web pages have an "Origin" header and no token. */
function isFromAgentTool({ method, headers }: IncomingMessage, token: string) {
  const [received, expected] = [headers.authorization ?? "", `Bearer ${token}`].map((text) => Buffer.from(text))
  const isKnown = received!.length === expected!.length && timingSafeEqual(received!, expected!)
  return method === "POST" && headers.origin === undefined && isKnown
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request) {
    length += chunk.length
    // Reads the whole body, because a client may not get a response that is sent before.
    if (length <= MAX_BODY_BYTES) chunks.push(chunk)
  }
  if (length > MAX_BODY_BYTES) throw new Error("Request too large")
  return JSON.parse(Buffer.concat(chunks).toString())
}
