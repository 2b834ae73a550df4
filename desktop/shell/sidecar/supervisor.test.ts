import { EventEmitter, once } from "node:events"
import { readFileSync } from "node:fs"
import { createServer } from "node:http"
import { join } from "node:path"
import { PassThrough } from "node:stream"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { initLogging } from "#desktop/shell/log/log.ts"
import { startSidecar } from "#desktop/shell/sidecar/child.ts"
import { createLaunch } from "#desktop/shell/sidecar/launch.ts"
import type { SidecarCommand, StartCommand } from "#desktop/shell/sidecar/message.ts"
import { createSupervisor } from "#desktop/shell/sidecar/supervisor.ts"
import { scratchFolder } from "#test/scratch.ts"

type Manner = "serves" | "port taken" | "exits" | "silent" | "deaf"

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

/** Each start uses the next behaviour in the list. A child that serves really binds its port. */
function supervise(manners: Manner[], environmentReady: Promise<unknown> = Promise.resolve()) {
  const children: ReturnType<typeof standIn>[] = []
  const onCrash = vi.fn()
  const supervisor = createSupervisor({
    environmentReady,
    launch: createLaunch((address, account) => {
      const own = { pageOrigin: "mq://renderer", userDataPath: account?.userID ?? "signed out" }
      const command = { type: "start", ...address, ...own } as const
      const child = standIn(manners.shift() ?? "serves", command)
      children.push(child)
      return startSidecar(child, child.exit, command, "entry.mjs")
    }, onCrash)
  })
  onTestFinished(() => children.forEach((child) => child.exit()))
  return { supervisor, children, onCrash }
}

function standIn(manner: Manner, command: StartCommand) {
  const server = createServer((request, response) =>
    response.writeHead(request.url === "/global/health" ? 200 : 404).end()
  )
  const events = new EventEmitter()
  const exit = (code = 0) => {
    child.isRunning = false
    server.close().closeAllConnections()
    events.emit("exit", code)
  }
  async function start() {
    await Promise.resolve()
    if (manner === "silent") return
    if (manner === "exits") return exit(3)
    if (manner === "port taken")
      return events.emit("message", { type: "error", error: { message: "taken", code: "EADDRINUSE" } })
    await once(server.listen(command.port, command.hostname), "listening")
    events.emit("message", { type: "ready" })
  }
  const postMessage = ({ type }: SidecarCommand) => void (type === "start" ? start() : manner !== "deaf" && exit())
  const stderr = new PassThrough()
  const child = Object.assign(events, { command, isRunning: true, stdout: null, stderr, exit, postMessage })
  return child
}

test("a port that was taken meanwhile is replaced by another one, unless the user has configured it", async () => {
  const free = supervise(["port taken", "serves"])
  expect((await free.supervisor.connection()).url).toBe(`http://127.0.0.1:${free.children[1]?.command.port}`)
  expect(free.children.map((child) => child.isRunning)).toEqual([false, true])
  expect(free.onCrash).not.toHaveBeenCalled()

  vi.stubEnv("KESTRUNE_PORT", "4096abc")
  const fixed = supervise(["port taken", "serves"])
  await expect(fixed.supervisor.connection()).rejects.toThrow("taken")
  expect(fixed.children.map((child) => child.command.port)).toEqual([4096])
})

test("every page that asks for the connection learns of a failed start", async () => {
  const { supervisor } = supervise(["exits"])
  await expect(supervisor.connection()).rejects.toThrow("Sidecar exited before ready with code 3")
  await expect(supervisor.connection()).rejects.toThrow("with code 3")
})

test("a child process that doesn't answer is killed after a minute", async () => {
  vi.stubEnv("KESTRUNE_PORT", "4096")
  vi.useFakeTimers()
  const { supervisor, children } = supervise(["silent"])
  await vi.advanceTimersByTimeAsync(60_000)
  await expect(supervisor.connection()).rejects.toThrow("Sidecar did not become ready within 60000ms: entry.mjs")
  expect(children[0]?.isRunning).toBe(false)
})

test("a child process that ignores the stop command is killed after six seconds, which doesn't count as a crash", async () => {
  const { supervisor, children, onCrash } = supervise(["deaf"])
  await supervisor.connection()
  vi.useFakeTimers()
  const closed = supervisor.close()
  await vi.advanceTimersByTimeAsync(5999)
  expect(children[0]?.isRunning).toBe(true)
  await vi.advanceTimersByTimeAsync(1)
  await closed
  expect(children[0]?.isRunning).toBe(false)
  expect(onCrash).not.toHaveBeenCalled()
})

test("the last lines of a crashed server are logged, although Electron removes all listeners at the exit", async () => {
  const logs = initLogging(scratchFolder(), { console: false })
  const { supervisor, children } = supervise(["silent"])
  supervisor.connection().catch(() => undefined)
  await expect.poll(() => children.length).toBe(1)
  const [child] = children
  child!.stderr.write("first line\n")
  await expect.poll(() => readFileSync(join(logs, "server.log"), "utf8")).toContain("first line")
  child!.exit(1)
  child!.stderr.removeAllListeners()
  setImmediate(() => child!.stderr.write(`${"a long stack\n".repeat(2000)}内存不足`))
  await expect.poll(() => readFileSync(join(logs, "server.log"), "utf8")).toContain("内存不足")
})

test("a quit during the start leaves no process running", async () => {
  const environment = Promise.withResolvers<void>()
  const early = supervise([], environment.promise)
  await early.supervisor.close()
  environment.resolve()
  await expect(early.supervisor.connection()).rejects.toThrow("The app is quitting")
  expect(early.children).toEqual([])

  const late = supervise(["silent"])
  await expect.poll(() => late.children.length).toBe(1)
  await late.supervisor.close()
  expect(late.children[0]?.isRunning).toBe(false)
})

test("the next account's server uses the same port with a new password, and pages that ask meanwhile wait for it", async () => {
  const { supervisor, children, onCrash } = supervise([])
  const account = { backend: "https://b", userID: "ada" }
  const first = await supervisor.connection()
  await expect(supervisor.startAccountServer(account)).rejects.toThrow("Previous account service has not stopped")

  await supervisor.stopForSwitch()
  const asked = supervisor.connection()
  await supervisor.startAccountServer(account)
  expect(await asked).toEqual({ ...first, password: children[1]?.command.password })
  expect((await asked).password).not.toBe(first.password)
  expect(children[1]?.command.userDataPath).toBe("ada")

  children[1]?.exit(9)
  await expect.poll(() => onCrash.mock.calls).toEqual([[9]])
})
