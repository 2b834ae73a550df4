// The way from the agent's browser tool to a window: a listener on loopback, which takes a command, waits until a window
// that shows the agent's conversation has claimed it, and has it run there.

import { randomBytes, timingSafeEqual } from "node:crypto"
import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import { isRecord } from "#common/json.ts"
import { KEEP_ALIVE_BUFFER_MS } from "#common/keep-alive.ts"
import { sleep } from "#desktop/browser/automation/wait.ts"
import { type BrowserCommand, browserCommand } from "#desktop/browser/bridge/command.ts"

/** What is needed of a window. */
interface Claimant {
  isDestroyed(): boolean
}

interface Entry<Window> {
  command: BrowserCommand
  expires: number
  isRunning: boolean
  window?: Window
}

export type RunCommand<Window> = (window: Window, command: BrowserCommand, signal: AbortSignal) => Promise<object>
export type BrowserBridge<Window extends Claimant = Electron.BrowserWindow> = Awaited<
  ReturnType<typeof createBrowserBridge<Window>>
>

const MAX_BODY_BYTES = 524_288
const MAX_ENTRIES = 32
const LIFETIME_MS = 120_000
const CLAIM_MS = 15_000
const POLL_MS = 50

export async function createBrowserBridge<Window extends Claimant>(run: RunCommand<Window>) {
  const token = randomBytes(32).toString("hex")
  const entries = new Map<string, Entry<Window>>()
  const busy = new Set<Window>()
  const limits = { requestTimeout: LIFETIME_MS, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS }
  const server = createServer(limits, (request, response) => void serve(request, response))
  server.listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  if (address === null || typeof address === "string") throw new Error("Browser bridge unavailable")

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const gone = new AbortController()
    response.once("close", () => response.writableFinished || gone.abort())
    const send = (status: number, answer: object) => {
      if (gone.signal.aborted) return
      response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" })
      response.end(JSON.stringify(answer))
    }
    try {
      if (!isTools(request, token)) return send(403, { error: "Forbidden" })
      send(200, await answer(request.url, await readBody(request), gone.signal))
    } catch (error) {
      send(400, { error: (error instanceof Error && error.message) || "Browser request failed" })
    }
  }

  async function answer(path: string | undefined, body: unknown, signal: AbortSignal) {
    for (const [id, entry] of entries) if (hasExpired(entry)) entries.delete(id)
    if (path === "/prepare") return prepare(browserCommand(body))
    if (path === "/execute" && isRecord(body) && typeof body["id"] === "string") return execute(body["id"], signal)
    throw new Error("Unknown request")
  }

  function prepare(command: BrowserCommand) {
    if (entries.has(command.id) || entries.size >= MAX_ENTRIES) throw new Error("Browser request busy")
    entries.set(command.id, { command, expires: Date.now() + LIFETIME_MS, isRunning: false })
    return {}
  }

  /** At most once for each command, however it ends. */
  async function execute(id: string, signal: AbortSignal) {
    const entry = entries.get(id)
    if (!entry || entry.isRunning) throw new Error("Browser request expired")
    entry.isRunning = true
    try {
      const window = await claimed(entry, signal)
      if (busy.has(window)) throw new Error("研究浏览器正在执行另一项操作，请等待完成")
      busy.add(window)
      return await run(window, entry.command, signal).finally(() => busy.delete(window))
    } finally {
      entries.delete(id)
    }
  }

  async function claimed(entry: Entry<Window>, signal: AbortSignal) {
    const end = Date.now() + CLAIM_MS
    while (!entry.window && Date.now() < end) await sleep(POLL_MS, signal)
    if (entry.window && !entry.window.isDestroyed()) return entry.window
    throw new Error("请打开当前对话，让研究浏览器在右侧显示后重试")
  }

  return {
    endpoint: `http://127.0.0.1:${address.port}`,
    token,
    /** Binds a command to the window, unless another one was first. */
    claim(window: Window, id: string) {
      const entry = entries.get(id)
      if (!entry || Date.now() > entry.expires || (entry.window && entry.window !== window)) return false
      entry.window = window
      return true
    },
    /** The address that a command is about to open in the window. */
    opening: (window: Window) =>
      [...entries.values()].find((entry) => entry.window === window && entry.command.action === "open")?.command.url,
    close() {
      entries.clear()
      server.close().closeAllConnections()
    }
  }
}

const hasExpired = ({ expires, isRunning }: Entry<unknown>) => !isRunning && Date.now() > expires

/** A web page can reach loopback too, but its browser names it in "Origin", and it doesn't know the token. */
function isTools({ method, headers }: IncomingMessage, token: string) {
  const [given, expected] = [headers.authorization ?? "", `Bearer ${token}`].map((text) => Buffer.from(text))
  const isKnown = given!.length === expected!.length && timingSafeEqual(given!, expected!)
  return method === "POST" && headers.origin === undefined && isKnown
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request) {
    length += chunk.length
    // Read on all the same: an answer before the end of the request may never arrive.
    if (length <= MAX_BODY_BYTES) chunks.push(chunk)
  }
  if (length > MAX_BODY_BYTES) throw new Error("Request too large")
  return JSON.parse(Buffer.concat(chunks).toString())
}
