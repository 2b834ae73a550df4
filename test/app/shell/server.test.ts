import { execFileSync, fork } from "node:child_process"
import { once } from "node:events"
import { mkdirSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import type { SidecarConnection } from "#common/bridge/bridge.ts"
import { ask, callServer, debugExport, logOf } from "#test/app/shell/bridge.ts"
import { freePort } from "#test/free-port.ts"
import { scratchFolder } from "#test/scratch.ts"
import { openWindow } from "#test/window.ts"

const root = join(import.meta.dirname, "../../..")

/** Runs a command as the agent's shell would, and returns its output. */
async function run(connection: SidecarConnection, directory: string, command: string) {
  const query = `?directory=${encodeURIComponent(directory)}`
  const session = (await (await callServer(connection, `/session${query}`, {})).json()) as { id: string }
  const request = { command, agent: "build", model: { providerID: "p", modelID: "m" } }
  const answer = await callServer(connection, `/session/${session.id}/shell${query}`, request)
  return ((await answer.json()) as { parts: { state: { output: string } }[] }).parts[0]?.state.output ?? ""
}

async function takenPort() {
  const server = createServer().listen(0, "127.0.0.1")
  onTestFinished(() => void server.close())
  await once(server, "listening")
  return (server.address() as AddressInfo).port
}

function forkServer(...execArgv: string[]) {
  execArgv.push("--import", join(root, "desktop/host/app/parent-port.mjs"))
  const child = fork(join(root, "dist/desktop/sidecar.mjs"), { execArgv, serialization: "advanced" })
  onTestFinished(() => void child.kill("SIGKILL"))
  return child
}

const startCommand = () => ({
  type: "start",
  hostname: "127.0.0.1",
  password: "p",
  pageOrigin: "mq://renderer",
  userDataPath: scratchFolder()
})

const serverPid = (userData: string) => Number(/pid: (\d+)/.exec(logOf(userData, "utility"))?.[1])
const isRunning = (pid: number) =>
  execFileSync("ps", ["-A", "-o", "pid="], { encoding: "utf8" }).split(/\s+/).includes(`${pid}`)

test("the server gets the login shell's variables and overrides them with the app's, hides its password from commands, and ends with the app", async () => {
  const login = `#!/bin/sh
    [ "$1" = -il ] && shift && export FROM_SHELL=论文 KESTRUNE_CONFIG_CONTENT='{"permission":"deny",/*x*/}'
    exec /bin/sh "$@"`
  const folder = scratchFolder({ login: login }, 0o755)
  await using app = await openWindow({ env: { SHELL: join(folder, "login") } })
  const connection = await ask(app.page, "awaitInitialization")
  const query = `?directory=${encodeURIComponent(folder)}`

  expect((await fetch(`${connection.url}/config`)).status).toBe(401)
  expect(await (await callServer(connection, `/config${query}`)).json()).toMatchObject({
    permission: { "*": "deny", quorvel_browser: "deny" },
    share: "disabled",
    plugin: [expect.stringMatching(/^file:.*plugin\.js$/)]
  })
  expect(await (await callServer(connection, `/skill${query}`)).text()).toContain("academic-browser")

  // A request without a folder opens the server's working directory, which must not be the program's own.
  expect(await (await callServer(connection, "/path")).json()).toMatchObject({
    directory: expect.stringContaining(app.userData)
  })

  const output = await run(connection, folder, "env")
  expect(output).toContain("FROM_SHELL=论文")
  expect(output).not.toContain(connection.password)

  // A stopped process can't react to the request to exit.
  const pid = serverPid(app.userData)
  process.kill(pid, "SIGSTOP")
  expect(await app.close()).toMatchObject({ code: 0 })
  expect(isRunning(pid)).toBe(false)
})

test("if the server can't start, the page is told the reason", async () => {
  await using app = await openWindow({ env: { KESTRUNE_CONFIG_CONTENT: "[]" } })
  await expect(ask(app.page, "awaitInitialization")).rejects.toThrow(
    "Error invoking remote method 'await-initialization': Error: Invalid KESTRUNE_CONFIG_CONTENT"
  )
})

test("the death of the server is reported in the user's language, and the exported logs contain neither its password nor crash dumps", async () => {
  await using app = await openWindow()
  const connection = await ask(app.page, "awaitInitialization")
  const token = btoa(`kestrune:${connection.password}`)
  await app.page.evaluate((token) => console.error(`终端 ws://h/pty?auth_token=${token} failed`), token)
  process.kill(serverPid(app.userData), "SIGKILL")

  const box = app.frame.getByRole("alertdialog")
  await box.getByText("助手意外停止").waitFor()
  await box.getByRole("button", { name: "关闭" }).click()

  mkdirSync(join(app.userData, "Crashpad/completed"), { recursive: true })
  writeFileSync(join(app.userData, "Crashpad/completed/a.dmp"), "a key in memory")
  const entries = await debugExport(app.page)
  expect(JSON.parse(entries.get("manifest.json") ?? "")).toMatchObject({
    userData: app.userData,
    crashDumps: { recent: ["completed/a.dmp"] }
  })
  expect([...entries.values()].join()).not.toContain("a key in memory")
  expect([...entries.keys()]).toContainEqual(expect.stringMatching(/^server-1\//))
  expect([...entries.values()].join()).toContain("终端 ws://h/pty?auth_token=[redacted] failed")
  expect([...entries.values()].join()).not.toContain(token)
})

test.each([
  ["a port that is taken", (port: number) => [{ port }], { type: "error", error: { code: "EADDRINUSE" } }, 1],
  ["a port that is a text, then a stop", () => [{ port: "1" }, { type: "stop" }], { type: "stopped" }, 0],
  ["a stop during the start", () => [{ port: 0 }, { type: "stop" }], { type: "stopped" }, 0]
])("the server's process answers %s", async (_, messages, answer, code) => {
  const child = forkServer()
  const answers: unknown[] = []
  child.on("message", (message) => answers.push(message))
  for (const message of messages(await takenPort())) child.send({ ...startCommand(), ...message })
  expect((await once(child, "close"))[0]).toBe(code)
  expect(answers).toMatchObject([answer])
})

test("the server's process ends if the app was killed, even when `process.exit()` hangs", async () => {
  const child = forkServer("--import=data:text/javascript,process.reallyExit=()=>{for(;;);}")
  child.send({ ...startCommand(), port: 0 })
  await once(child, "message")
  child.disconnect()
  await once(child, "exit")
})

test("the server's commands use a proxy that is switched on while it runs", async () => {
  const child = forkServer()
  const port = await freePort()
  const folder = scratchFolder()
  child.send({ ...startCommand(), port })
  expect((await once(child, "message"))[0]).toEqual({ type: "ready" })
  child.send({ type: "proxy", address: "http://127.0.0.1:7890" })
  const connection = { url: `http://127.0.0.1:${port}`, username: "kestrune", password: "p" }
  expect(await run(connection, folder, "echo $https_proxy $no_proxy")).toMatch(/^http:\/\/127.0.0.1:7890 .*localhost/)
})
