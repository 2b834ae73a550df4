// Runs the tests. In rare cases a page of the browser can't connect to Vitest, which then leaves out the page's file. If
// nothing else has failed, such files are run once more.

import { spawnSync } from "node:child_process"
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"

const leftOutFile = join(import.meta.dirname, "../.cache/tests-left-out")

function run(args: readonly string[], variables = {}) {
  const env = { ...process.env, ...variables }
  return (
    spawnSync("vitest", ["run", ...args], { stdio: "inherit", shell: process.platform === "win32", env }).status ?? 1
  )
}

mkdirSync(dirname(leftOutFile), { recursive: true })
writeFileSync(leftOutFile, "")
const status = run(process.argv.slice(2), { TESTS_LEFT_OUT: leftOutFile })
const files = readFileSync(leftOutFile, "utf8").split("\n").filter(Boolean)
rmSync(leftOutFile)
process.exitCode = files.length > 0 ? run(files) : status
