/*
 * Tests the supervisor with fake processes and a fake clock, so pauses and time limits pass
 * without real waiting. The fakes never answer by themselves: each test emits the reports and
 * exits, then looks at the recorded commands or at how many processes were started.
 */
import { EventEmitter } from "node:events"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { Command } from "#desktop/local/process/message.ts"
import { supervise } from "#desktop/local/process/supervisor.ts"

const settings = { directory: "/data/local", ports: { http: 20_001, collaboration: 20_002 } }

class FakeChild extends EventEmitter {
  stdout = null
  stderr = null
  commands: Command[] = []
  postMessage = (command: Command) => void this.commands.push(command)
  kill = vi.fn()
}

/**
 * Yields to pending promises once before returning, because the supervisor forks only after
 * `ready` resolves. Without that, `newest()` would find no process.
 */
async function open() {
  const children: FakeChild[] = []
  const newest = () => children.at(-1)!
  const fork = () => (children.push(new FakeChild()), newest())
  const services = supervise({
    settings,
    ready: Promise.resolve(),
    fork,
    onRecovered: () => undefined,
    log: () => undefined
  })
  await vi.advanceTimersByTimeAsync(0)
  return { ...services, children, newest }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test("if the process dies during a sign-in, the next process answers it, on the same ports", async () => {
  const { signIn, newest, children } = await open()
  // The first process isn't ready yet, so this call only stores a promise. Each "ready" report
  // then sends the request again, and the same promise survives the exit between them.
  const session = signIn()
  newest().emit("message", { type: "ready" })
  newest().emit("exit", 137)
  await vi.advanceTimersByTimeAsync(1000)
  newest().emit("message", { type: "ready" })
  const asked = (isRestart: boolean) => [{ type: "start", isRestart, ...settings }, { type: "sign-in" }]
  expect(children.map((child) => child.commands)).toEqual([asked(false), asked(true)])
  newest().emit("message", { type: "session", session: { access_token: "a" } })
  expect(await session).toEqual({ access_token: "a" })
})

test("a process that keeps dying is restarted with growing pauses, or at once for a sign-in, which has a time limit", async () => {
  const { signIn, newest, children } = await open()
  // No fake time passes between a start and the next exit, so no process counts as stable and the
  // pause keeps doubling: 100, 200, 400 and so on to 25,600, then 30,000 as the cap.
  const pauses = Array.from({ length: 12 }, () => {
    const diedAt = Date.now()
    newest().emit("exit", 1)
    vi.advanceTimersToNextTimer()
    return Date.now() - diedAt
  })
  expect([...pauses.slice(0, 3), pauses.at(-1)]).toEqual([100, 200, 400, 30_000])

  newest().emit("exit", 1)
  const refused = expect(signIn()).rejects.toThrow("did not answer")
  // One first process, 12 restarts and the one started for the sign-in make 14. The 60 seconds
  // that follow exceed both the sign-in limit and the 30-second pause, so an unchanged count shows
  // that the pending restart was cancelled.
  expect(children).toHaveLength(14)
  await vi.advanceTimersByTimeAsync(60_000)
  await refused
  expect(children).toHaveLength(14)
})

test("a process that hangs when the app quits is killed and not restarted", async () => {
  const { close, newest, children } = await open()
  const closed = close()
  await vi.runAllTimersAsync()
  await closed
  expect(newest().kill).toHaveBeenCalledOnce()
  // The exit arrives after `close()` has settled, and must still not schedule a restart.
  newest().emit("exit", 137)
  await vi.runAllTimersAsync()
  expect(children).toHaveLength(1)
})
