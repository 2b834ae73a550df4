// The commands with which the desktop runs a server in the background.

import { execFile } from "node:child_process"
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { promisify } from "node:util"
import { beforeAll, expect, onTestFinished, test } from "vitest"
import { serverFlags } from "#common/node/server-flags.ts"
import { buildChanged } from "#scripts/build/build.ts"
import { freePort } from "#test/free-port.ts"
import { scratchFolder } from "#test/scratch.ts"
import { environmentIn, release } from "#test/server.ts"

beforeAll(() => buildChanged(["server"]))

function service(environment = {}) {
  const home = scratchFolder({ "state/kestrune/password": "秘密" }, 0o600)
  const env = { ...environmentIn(home), QUORVEL_BROWSER_TOKEN: "token-1", ...environment }
  const run = (...args: readonly string[]) =>
    promisify(execFile)(process.execPath, [...serverFlags, release, "service", ...args], { env })
  const command = async (name: string) => (await run(name)).stdout.trim()
  onTestFinished(async () => void (await command("stop")))
  const file = (name: string) => join(home, "state/kestrune", name)
  return { run, command, file, pid: () => Number(JSON.parse(readFileSync(file("service.json"), "utf8")).pid) }
}

async function health(url: string, password?: string) {
  const headers = password ? { authorization: `Basic ${Buffer.from(`kestrune:${password}`).toString("base64")}` } : {}
  return (await fetch(`${url}/global/health`, { headers })).status
}

test("only one server runs in the background, its password can't be read by other users, and `status` finds it after a crash", async () => {
  const { command, file, pid } = service({ ALL_PROXY: "127.0.0.1:1" })
  expect(await command("status")).toBe("stopped")
  const [url, other] = await Promise.all([command("start"), command("start")])
  expect([other, await command("start"), await command("status")]).toEqual([url, url, url])
  expect([await health(url), await health(url, "秘密")]).toEqual([401, 200])
  expect(existsSync(file("password"))).toBe(false)
  if (process.platform === "linux") expect(readFileSync(`/proc/${pid()}/environ`, "utf8")).not.toMatch(/秘密|token-1/)

  process.kill(pid(), "SIGKILL")
  await expect.poll(() => command("status")).toBe("stopped")
  const next = await command("start")
  expect(await health(next)).toBe(200)
  await command("stop")
  expect(await command("status")).toBe("stopped")
  await expect(health(next)).rejects.toThrow()
})

test("`start` takes the options of its help, and says if the server asks for no password", async () => {
  const { run, command, file } = service()
  const port = String(await freePort())
  const first = await run("start", "--port", port, "--hostname", "localhost", "--log-level", "error")
  expect(first).toEqual({ stdout: `http://localhost:${port}\n`, stderr: "" })
  expect(await run("start", "--port", "1")).toEqual({ ...first, stderr: expect.stringContaining("no effect") })
  await command("stop")
  const logs = file("../../data/kestrune/log")
  expect(readdirSync(logs).map((name) => readFileSync(join(logs, name), "utf8"))).toEqual([""])

  expect((await run("start")).stderr).toContain("every user of this computer")
  await command("stop")
})

test("`stop` fails if it can't know the server's process", async () => {
  const { command, file } = service()
  await command("start")
  const record = readFileSync(file("service.json"))
  rmSync(file("service.json"))
  await expect(command("stop")).rejects.toThrow("service.json is missing")
  expect(await command("status")).not.toBe("stopped")
  writeFileSync(file("service.json"), record)
})

test("a release says in one sentence that the home folder can't be written to", async () => {
  const env = environmentIn(join(scratchFolder({ 文件: "" }), "文件"))
  const start = promisify(execFile)(process.execPath, [release, "--port", "0"], { env })
  await expect(start).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^The server could not start\. .+\n$/)
  })
})

test("`stop` ends a server that hangs, and `start` says why a server can't start", async () => {
  const { command, pid } = service()
  await command("start")
  process.kill(pid(), "SIGSTOP")
  await command("stop")
  expect(await command("status")).toBe("stopped")
  const unable = service({ KESTRUNE_DB: "/dev/null/a.db" })
  await expect(unable.command("start")).rejects.toThrow("Cannot use the database /dev/null/a.db")
})
