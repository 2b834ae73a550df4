import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"
import { removeSync, retryWhileInUse, retryWhileInUseSync } from "#common/node/file-in-use.ts"

type Work = () => string
const ways = [
  (work: Work, platform: NodeJS.Platform) => retryWhileInUse(async () => work(), platform),
  async (work: Work, platform: NodeJS.Platform) => retryWhileInUseSync(work, platform)
]

test.for<[string, NodeJS.Platform, string]>([
  ["EPERM", "win32", "done after 3"],
  ["ENOENT", "win32", "ENOENT after 1"],
  ["EPERM", "linux", "EPERM after 1"]
])("%s on %s, twice: %s", async ([code, platform, outcome]) => {
  for (const patiently of ways) {
    let attempts = 0
    const work = () => {
      if (++attempts <= 2) throw Object.assign(new Error(code), { code })
      return "done"
    }
    const result = await patiently(work, platform).catch(({ message }: Error) => message)
    expect(`${result} after ${attempts}`).toBe(outcome)
  }
})

test("a folder is deleted although another program works in it for a moment", async () => {
  const folder = mkdtempSync(join(tmpdir(), "文件夹 "))
  const program = spawn(process.execPath, ["-e", "console.log(); setTimeout(() => {}, 200)"], { cwd: folder })
  await once(program.stdout, "data")
  removeSync(folder, { recursive: true })
  expect(existsSync(folder)).toBe(false)
})
