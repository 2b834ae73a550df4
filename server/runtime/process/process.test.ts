import { once } from "node:events"
import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, join } from "node:path"
import { assert, expect, it, vi } from "vitest"
import { killTreeOnWindows } from "#common/node/taskkill.ts"
import { Process } from "#server/runtime/process/process.ts"
import { descendants, endTree, isAlive, keepRunningAtExit } from "#server/runtime/process/tree.ts"

it("fails with the exit code and the error output, unless `nothrow` is set", async () => {
  // "错误" in GBK, in which many programs of a Chinese Windows write.
  const command = ["sh", "-c", "printf '\\264\\355\\316\\363' >&2; exit 2"]
  await expect(Process.run(command)).rejects.toThrow(`Command failed with code 2: ${command.join(" ")}\n错误`)
  assert.strictEqual((await Process.run(command, { nothrow: true })).code, 2)
  assert.include((await Process.run(["no-such-program"], { nothrow: true })).stderr.toString(), "ENOENT")
})

it("kills a child that ignores the abort", async () => {
  const abort = new AbortController()
  const options = { abort: abort.signal, timeout: 50, stdout: "pipe" } as const
  const child = Process.spawn(["sh", "-c", "trap '' TERM; echo; exec sleep 300"], options)
  await once(child.stdout!, "data")
  abort.abort()
  assert.deepStrictEqual([await child.exited, child.signalCode], [1, "SIGKILL"])
})

it("ends grandchildren that ignore the signal", async () => {
  const child = Process.spawn(["sh", "-c", `sh -c "trap '' TERM; sleep 300 & echo; wait"; :`], { stdout: "pipe" })
  await once(child.stdout!, "data")
  const below = await descendants(child.pid!)
  assert.lengthOf(below, 2)
  await endTree(child.pid!, { graceMs: 50 })
  await vi.waitFor(() => assert.isEmpty(below.filter(isAlive)), 60_000)
})

it("ignores a child that keeps running at exit, and its descendants", async ({ onTestFinished }) => {
  const child = Process.spawn(["sh", "-c", "sleep 300 & echo; wait"], { stdout: "pipe", detached: true })
  onTestFinished(() => void process.kill(-child.pid!, "SIGKILL"))
  await once(child.stdout!, "data")
  const family = [child.pid!, ...(await descendants(child.pid!))]
  assert.includeMembers([...(await descendants(process.pid))], family)
  keepRunningAtExit(child)
  assert.isEmpty((await descendants(process.pid)).filter((pid) => family.includes(pid)))
})

it("ends a process tree with taskkill, and returns false if that fails", async ({ onTestFinished }) => {
  const folder = mkdtempSync(join(tmpdir(), "windows "))
  const script = `#!/bin/sh\n[ "$1 $3 $4" = "/pid /T /F" ] && kill -KILL "$2"`
  writeFileSync(join(folder, "taskkill"), script, { mode: 0o755 })
  vi.stubEnv("PATH", folder + delimiter + process.env["PATH"])
  onTestFinished(() => void vi.unstubAllEnvs())
  const child = Process.spawn(["sleep", "300"])
  assert.isTrue(await killTreeOnWindows(child.pid!))
  await child.exited
  assert.isFalse(await killTreeOnWindows(child.pid!))
})
