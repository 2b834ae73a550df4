/*
 * Tests the bridge through real HTTP requests, and `browserCommand` directly. A command is
 * registered with /prepare and claimed by a window, and /execute then answers with the result of
 * `run`. The bridge tests share one bridge and one mock, so commands that a test prepares but
 * never executes remain for the next ones.
 */
import { randomUUID } from "node:crypto"
import { afterAll, expect, test, vi } from "vitest"
import { createBrowserBridge } from "#desktop/browser/bridge/bridge.ts"
import { browserCommand } from "#desktop/browser/bridge/command.ts"

const run = vi.fn(async (_window: object, { url }: { url: string }, _signal: AbortSignal): Promise<object> => ({
  output: url
}))
const bridge = await createBrowserBridge(run, async (token) => token === "refused")
afterAll(() => bridge.close())
const window = { isDestroyed: () => false }
const other = { isDestroyed: () => false }

/**
 * A string body is sent unchanged, which lets a test set its exact size. `headers` come last, so
 * they can replace the valid token.
 */
async function post(path: string, body: object | string, headers: Record<string, string> = {}, signal?: AbortSignal) {
  const answer = await fetch(bridge.endpoint + path, {
    method: "POST",
    headers: { authorization: `Bearer ${bridge.token}`, ...headers },
    body: typeof body === "string" ? body : JSON.stringify(body),
    ...(signal && { signal })
  })
  return [answer.status, await answer.json()]
}

function command(more: object = {}) {
  return { id: randomUUID(), action: "open", url: "http://w.test", ...more }
}
const refused = (error: string) => [400, { error }]

test("a command runs only once, in the first window that claims it", async () => {
  const open = command()
  expect(await post("/prepare", open)).toEqual([200, {}])
  expect(await post("/prepare", open)).toEqual(refused("Browser request busy"))
  const answer = post("/execute", { id: open.id })
  await vi.waitFor(() => expect(bridge.claim(window, open.id)).toBe(true), 60_000)
  // Claiming again from the same window still succeeds, while another window or an unknown ID gets
  // false.
  expect([bridge.claim(window, open.id), bridge.claim(other, open.id), bridge.claim(window, "?")]).toEqual([
    true,
    false,
    false
  ])
  expect(await answer).toEqual([200, { output: "http://w.test/" }])
  expect(await post("/execute", { id: open.id })).toEqual(refused("Browser request expired"))
  expect(bridge.claim(window, open.id)).toBe(false)
})

test("a window runs one command at a time, and aborts it when the agent closes the connection", async () => {
  const first = command()
  const second = command()
  const third = command()
  for (const { id, ...rest } of [first, second, third]) {
    await post("/prepare", { id, ...rest })
    // The first two commands share a window and so compete, while the third has its own and can
    // run beside them.
    bridge.claim(id === third.id ? other : window, id)
  }
  const ended = Promise.withResolvers<void>()
  // Keeps the first command running until its signal aborts. Later calls fall back to the echo.
  run.mockImplementationOnce(async (_window, _command, signal) => {
    signal.addEventListener("abort", () => ended.resolve())
    await ended.promise
    return {}
  })
  const gone = new AbortController()
  const answer = post("/execute", { id: first.id }, {}, gone.signal)
  // The first command must have reached `run` before the second is sent. Otherwise the second
  // could take the one-time mock, and nothing would be busy.
  await vi.waitFor(() => expect(run).toHaveBeenLastCalledWith(window, expect.anything(), expect.anything()), 60_000)
  expect(await post("/execute", { id: second.id })).toEqual(refused("研究浏览器正在执行另一项操作，请等待完成"))
  expect(await post("/execute", { id: third.id })).toEqual([200, { output: "http://w.test/" }])
  gone.abort()
  await expect(answer).rejects.toThrow()
  // Resolves only through the abort listener, so the test would time out if closing the connection
  // didn't reach `run`.
  await ended.promise
})

test("requests from web pages, without a valid token, or with too much data are refused", async () => {
  const forbidden = [403, { error: "Forbidden" }]
  expect(await post("/prepare", command(), { origin: "http://w.test" })).toEqual(forbidden)
  expect(await post("/prepare", command(), { authorization: `Bearer ${"0".repeat(64)}` })).toEqual(forbidden)
  // `fetch` sends a GET by default, which is refused even with the valid token.
  const read = await fetch(`${bridge.endpoint}/prepare`, { headers: { authorization: `Bearer ${bridge.token}` } })
  expect(read.status).toBe(403)
  expect(await post("/prepare", " ".repeat(524_289))).toEqual(refused("Request too large"))
  // Exactly 524,288 bytes are accepted, one more is not. The padding is trailing spaces, which
  // JSON allows.
  expect(await post("/prepare", JSON.stringify(command()).padEnd(524_288))).toEqual([200, {}])
  expect(await post("/claim", command())).toEqual(refused("Unknown request"))
})

test("a command fails if no window claims it within 15 seconds, and prepared commands expire", async () => {
  // `setInterval` stays real, so that it can drive the faked clock: 50 ms per tick takes 300 ticks
  // to reach 15 seconds.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] })
  // Node's `fetch` needs timers too.
  const tick = setInterval(() => vi.advanceTimersByTime(50), 1)
  try {
    const open = command()
    const late = command()
    await post("/prepare", open)
    await post("/prepare", late)
    const answer = post("/execute", { id: open.id })
    expect(await answer).toEqual(refused("请打开当前对话，让研究浏览器在右侧显示后重试"))
    // Moves the date without firing timers. It also outdates what earlier tests left prepared, so
    // the count below starts from nothing.
    vi.setSystemTime(Date.now() + 120_000)
    expect(bridge.claim(window, late.id)).toBe(false)
    expect(await post("/execute", { id: late.id })).toEqual(refused("Browser request expired"))

    const statuses = []
    for (let count = 0; count < 33; count++) statuses.push((await post("/prepare", command()))[0])
    // 32 commands can be pending at once, and the 33rd is refused.
    expect(statuses).toEqual([...Array(32).fill(200), 400])
  } finally {
    // Has to stop before the real timers return, because its callback advances the fake ones.
    clearInterval(tick)
    vi.useRealTimers()
  }
})

// Several values lie just past a limit: the long URL has 14 + 8179 = 8193 characters, the ref 101,
// and `fromX` is 10,001. "toString" is a name that plain objects inherit, so looking up actions
// carelessly would accept it.
test.each([
  ["Invalid browser command", []],
  ["Invalid request ID", command({ id: randomUUID().toUpperCase() })],
  ["Unsupported browser action", command({ action: "toString" })],
  ["Invalid URL", command({ url: "file:///etc/passwd" })],
  ["Invalid URL", command({ url: "http://user@w.test/" })],
  ["Invalid URL", command({ url: `http://w.test/${"a".repeat(8193 - 14)}` })],
  ["Invalid ref", command({ ref: "e".repeat(101) })],
  ["Invalid text", command({ text: 1 })],
  ["Unsupported scroll direction", command({ action: "scroll", text: "sideways" })],
  [/^drag 需要有效的 fromX/, command({ action: "drag", fromX: 10_001, fromY: 0, toX: 0, toY: 0 })],
  [/^move 需要有效的 toX\/toY/, command({ action: "move", toX: 0 })]
])("an invalid command is refused: %s", (message, value) => {
  expect(() => browserCommand(value)).toThrow(message)
})

test("a command is normalized, without unknown and invalid properties", () => {
  // Both coordinates are kept unchanged. `fromX` is a string and `move` doesn't need it, so it is
  // dropped instead of causing an error, as is the unknown `more`.
  const { id, ...move } = command({ action: "move", toX: -100, toY: 10_000, fromX: "1", more: true })
  expect(browserCommand({ id, ...move })).toEqual({ id, action: "move", url: "http://w.test/", toX: -100, toY: 10_000 })
})
