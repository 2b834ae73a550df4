/*
 * Drives a terminal connection through fake sockets and fake time, and checks what reaches the
 * screen, what is sent and when it dials again. Written output is queued until a test processes
 * it, so the test decides when a callback runs. The start and end of a replay are recorded as
 * parentheses among the text, which shows their order in one string. The last two tests cover the
 * sender of sizes and the socket's address on their own.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { connectTerminal, type Remote } from "#renderer/terminal/connection/connection.ts"
import { terminalWebSocketURL } from "#renderer/terminal/connection/remote.ts"
import { createSizeSender } from "#renderer/terminal/connection/size.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const wait = vi.advanceTimersByTimeAsync
const position = (cursor: unknown) => new TextEncoder().encode(`\0${JSON.stringify({ cursor })}`).buffer

class FakeSocket extends EventTarget {
  send = vi.fn()
  close = vi.fn()
  opens = () => this.dispatchEvent(new Event("open"))
  says = (...frames: unknown[]) => frames.forEach((data) => this.dispatchEvent(new MessageEvent("message", { data })))
  closes = (code: number) => this.dispatchEvent(new CloseEvent("close", { code }))
}

async function start(cursor = 0) {
  const sockets: FakeSocket[] = []
  // `push` returns the new length, so the index is that of the socket just added. It is created
  // when the returned function is called, not while dialing.
  const dial = vi.fn<Remote["dial"]>(async () => () => sockets[sockets.push(new FakeSocket()) - 1]!)
  const probe = vi.fn<Remote["probe"]>(async () => "running")
  const statuses: string[] = []
  const shown: string[] = []
  const unprocessed: (() => void)[] = []
  const onTextLost = vi.fn()
  const connection = connectTerminal({
    onTextLost,
    remote: { dial, probe },
    isNew: true,
    cursor,
    // A write without text only carries a callback, which must run in its place among the output.
    write: (text, done) => unprocessed.push(() => (text ? shown.push(text) : done?.())),
    onReplay: (isReplaying) => shown.push(isReplaying ? "(" : ")"),
    onStatus: ({ kind }) => statuses.push(kind)
  })
  function process() {
    for (const step of unprocessed.splice(0)) step()
    return shown.join("")
  }
  // Lets `dial` settle, so that the first socket exists and has its listeners when the test
  // continues.
  await wait(0)
  return { connection, dial, probe, statuses, process, onTextLost, socket: () => sockets.at(-1)! }
}

// The last number is the cursor of the second dial, counted in UTF-16 units: "旧😀" has 3, so
// position 3 ends the replay and "新" makes it 4. Position 90 differs from 5, so it only moves the
// cursor; "旧" makes it 91, which the next position confirms. From -1, the first 40 sets the cursor
// and the second ends an empty replay. Nonsense leaves 7 unchanged and the replay open.
test.for<[string, number, unknown[], string, number]>([
  ["a replay and live output", 0, ["旧😀", position(3), "新"], "(旧😀)新", 4],
  ["a replay whose start is lost", 5, [position(90), "旧", position(91), "新"], "(旧)新", 92],
  ["nothing old", -1, [position(40), position(40), "新"], "()新", 41],
  ["nonsense", 7, [position(-5), position(1.5), Uint8Array.of(0, 123).buffer, Uint8Array.of(2).buffer, ""], "(", 7]
])("%s is shown in order, and the next socket continues after it", async ([, cursor, frames, shown, next]) => {
  const { socket, dial, process } = await start(cursor)
  socket().opens()
  socket().says(...frames)
  expect(process()).toBe(shown)
  socket().closes(1006)
  await wait(250)
  expect(dial.mock.calls).toEqual([[cursor], [next]])
})

test("if the server doesn't mark the end of a replay, it ends after a second", async () => {
  const { socket, process } = await start()
  socket().opens()
  socket().says("旧")
  await wait(1000)
  socket().says("新")
  expect(process()).toBe("(旧)新")
})

test("a receipt is returned only after the output before it was processed", async () => {
  const { connection, socket, process } = await start()
  socket().opens()
  socket().says("output", Uint8Array.of(1).buffer)
  // Typed text doesn't wait for the output, so it is sent before the receipt, whose callback runs
  // only in `process`.
  connection.send("key")
  process()
  expect(socket().send.mock.calls).toEqual([["key"], [Uint8Array.of(1)]])
})

test("a replay that takes long on a slow line lasts until the server marks its end", async () => {
  const { socket, process } = await start()
  socket().opens()
  // The request for a receipt cancels the one-second limit, so the 5 seconds that follow don't end
  // the replay. Two units of text then match position 2.
  socket().says("旧", Uint8Array.of(1).buffer)
  await wait(5000)
  socket().says("旧", position(2), "新")
  expect(process()).toBe("(旧旧)新")
})

test("a hidden page doesn't slow down a busy program, and catches up when it is shown", async () => {
  const { socket, dial } = await start()
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  onTestFinished(() => hidden.mockRestore())
  socket().opens()
  socket().says("output", Uint8Array.of(1).buffer)
  await wait(60_000)
  // The page closes the socket itself and doesn't dial again while hidden, even after a minute.
  expect([socket().close.mock.calls, dial.mock.calls]).toEqual([[[1000]], [[0]]])
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event("visibilitychange"))
  // Dialing happens synchronously within the event, so no wait is needed. The cursor is 6, the
  // length of "output".
  expect(dial.mock.calls).toEqual([[0], [6]])
})

test("keys wait for the first socket; those typed during an interruption are dropped, with one notice", async () => {
  const { connection, socket, onTextLost } = await start()
  connection.send("early")
  socket().opens()
  expect(socket().send.mock.calls).toEqual([["early"]])
  socket().closes(1006)
  // Input that starts with an escape character isn't typed text, so losing it gives no notice.
  connection.send("\x1b[O")
  expect(onTextLost).not.toHaveBeenCalled()
  for (const key of "cd") connection.send(key)
  await wait(250)
  socket().opens()
  // `socket()` is now the second socket, which must not receive the dropped keys.
  expect(socket().send).not.toHaveBeenCalled()
  expect(onTextLost).toHaveBeenCalledOnce()
})

test("a failure without a definite answer is retried, ever more slowly until a socket opens", async () => {
  const { socket, dial, probe, statuses } = await start()
  // The fake timers also replace the clock, so the differences are exact.
  const began = Date.now()
  const times = [] as number[]
  probe.mockImplementation(async () => {
    if (times.push(Date.now() - began) <= 3) throw new TypeError("Failed to fetch")
    return "running"
  })
  // Used up by the fourth and fifth attempts, whose probes succeed. Later dials fall back to the
  // working default.
  dial.mockRejectedValueOnce(new Error("502")).mockRejectedValueOnce(new Error("403"))
  socket().closes(1006)
  await wait(11_750)
  socket().opens()
  socket().closes(1001)
  await wait(250)
  // The delays are 250, 500, 1000, 2000 and 4000 ms, then 4000 again because of the upper limit.
  // The opened socket resets the count, so the last delay is 250.
  expect(times).toEqual([250, 750, 1750, 3750, 7750, 11_750, 12_000])
  expect(new Set(statuses)).toEqual(new Set(["waiting", "open"]))
})

test.for<[string, string, (run: Awaited<ReturnType<typeof start>>) => unknown]>([
  ["the probe", "missing", ({ probe }) => probe.mockResolvedValue("missing")],
  ["the probe", "exited", ({ probe }) => probe.mockResolvedValue("exited")],
  ["the ticket", "missing", ({ dial }) => dial.mockResolvedValue("missing")],
  ["a normal close", "exited", ({ socket }) => socket().closes(1000)]
])("when %s says %s, that is reported once and nothing is retried", async ([, gone, arrange]) => {
  const run = await start()
  arrange(run)
  // After a normal close this second close must have no effect, because the listeners were already
  // removed.
  run.socket().closes(1006)
  await wait(60_000)
  expect(run.statuses.filter((status) => status !== "waiting")).toEqual([gone])
  expect(vi.getTimerCount()).toBe(0)
})

test("a view that is closed while it waits for its ticket opens no socket", async () => {
  const { connection, socket, dial } = await start()
  const ticket = Promise.withResolvers<() => FakeSocket>()
  const open = vi.fn()
  dial.mockReturnValue(ticket.promise)
  socket().closes(1006)
  await wait(250)
  connection.close()
  // The ticket arrives after the view was closed, so the function that would open the socket must
  // not be called.
  ticket.resolve(open)
  await wait(60_000)
  expect(open).not.toHaveBeenCalled()
})

test("the first size is sent at once, of later ones only the last, and a refused one again", async () => {
  const send = vi.fn(async (_: { cols: number }) => {})
  const { scheduleSize } = createSizeSender(send)
  async function resize(...widths: number[]) {
    for (const cols of widths) scheduleSize({ cols, rows: 24 })
    await wait(100)
  }
  scheduleSize({ cols: 80, rows: 24 })
  await wait(0)
  await resize(81, 82)
  // Ends at 82, the size already sent, so nothing is sent. A refused size doesn't count as sent,
  // which is why the second 70 goes out.
  await resize(90, 82)
  send.mockRejectedValueOnce(new Error("cut"))
  await resize(70)
  await resize(70)
  expect(send.mock.calls.map(([size]) => size.cols)).toEqual([80, 82, 70, 70])
})

const far: ServerConnection = { type: "http", http: { url: "https://lab.example/agent/", password: "p" } }
const own: ServerConnection = { type: "http", http: { url: location.origin, password: "p" } }
const base = "wss://lab.example/agent"

// Only a part of the address is compared, so a parameter is shown to be absent by its neighbours
// being adjacent: "cursor=-1&receipts" leaves no room for a token between them. A ticket replaces
// the password, and the page's own origin needs none unless `authToken` is set. The slash at the
// end of the server's path must not be doubled.
test.for<[Partial<Parameters<typeof terminalWebSocketURL>[0]>, string]>([
  [{ ticket: "t" }, `${base}/pty/a/connect?directory=%2F%E8%AE%BA&cursor=-1&ticket=t&receipts=1`],
  [{}, "cursor=-1&auth_token=a2VzdHJ1bmU6cA%3D%3D&"],
  [{ server: own }, "cursor=-1&receipts"],
  [{ server: { ...own, authToken: true } }, "auth_token"],
  [{ protocol: "v2" }, `${base}/api/pty/a/connect?location%5Bdirectory%5D=%2F%E8%AE%BA&cursor=-1&receipts`]
])("the socket's address contains the password only if it is needed (%#)", ([given, part]) => {
  const address = { protocol: "v1", server: far, id: "a", directory: "/论", cursor: -1, ...given } as const
  expect(terminalWebSocketURL(address).href).toContain(part)
})
