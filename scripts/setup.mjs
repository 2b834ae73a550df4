// Installs the locked packages on the first start, and after each change of the lock file. Runs on any installed
// version of Node.

import { spawn } from "node:child_process"
import { createHash } from "node:crypto"
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { uptime } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import { say } from "./texts.mjs"

const root = fileURLToPath(new URL("..", import.meta.url))
const lockFile = readFileSync(join(root, "package-lock.json"), "utf8")
const wanted = createHash("sha256").update(lockFile).digest("hex")
const stamp = join(root, "node_modules/.installed")
// Outside of node_modules, which npm empties.
const busy = join(root, ".cache/installing")
/** Without optional packages, which are installed only on some systems. */
const packages = Object.entries(JSON.parse(lockFile).packages).flatMap(([path, { optional }]) =>
  path && !optional ? [path] : []
)
const CLEAR_LINE = "\r\x1b[K"

if (!isInstalled()) {
  await takeTurn()
  // Another start may have installed the packages in the meantime.
  const code = isInstalled() ? 0 : await install()
  rmSync(busy, { force: true })
  process.exitCode = code
}

function isInstalled() {
  return read(stamp) === wanted
}

async function install() {
  console.error(say("installing"))
  // On Windows, npm is a script that only a shell can start.
  const options = { cwd: root, stdio: ["ignore", "ignore", "inherit"], shell: true }
  const npm = spawn("npm ci --no-audit --no-fund --no-progress --loglevel=error", options)
  const progress = process.stderr.isTTY && setInterval(showProgress, 1000)
  const code = await new Promise((end) => npm.once("error", () => end(1)).once("exit", (code) => end(code ?? 1)))
  if (progress) {
    clearInterval(progress)
    process.stderr.write(CLEAR_LINE)
  }
  if (code === 0) writeFileSync(stamp, wanted)
  else console.error(say("notInstalled"))
  return code
}

function showProgress() {
  const there = packages.filter((path) => existsSync(join(root, path, "package.json")))
  process.stderr.write(CLEAR_LINE + say("installed", { count: there.length, all: packages.length }))
}

/**
 * Waits for another installation, because two at once would break each other. The lock of a dead process is taken over.
 */
async function takeTurn() {
  const me = String(process.pid)
  mkdirSync(join(root, ".cache"), { recursive: true })
  for (let isTold = false; ; isTold = true) {
    try {
      writeFileSync(busy, me, { flag: "wx" })
      // Another process may be about to remove the lock file of the same dead owner, and would remove this one instead.
      await sleep(100)
      if (read(busy) === me) return
    } catch (error) {
      if (error.code !== "EEXIST") throw error
    }
    if (!isOwned()) rmSync(busy, { force: true })
    else if (!isTold) console.error(say("installingElsewhere"))
    await sleep(200)
  }
}

function isOwned() {
  const ageMs = Date.now() - (statSync(busy, { throwIfNoEntry: false })?.mtimeMs ?? 0)
  // After a restart of the computer, the process id may belong to another program.
  if (ageMs > uptime() * 1000) return false
  const owner = Number(read(busy))
  // The process id is written a moment after the file was created.
  if (owner === 0) return ageMs < 1000
  try {
    return process.kill(owner, 0)
  } catch (error) {
    return error.code === "EPERM"
  }
}

function read(file) {
  try {
    return readFileSync(file, "utf8")
  } catch {
    return ""
  }
}
