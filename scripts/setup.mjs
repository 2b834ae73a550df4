// Installs the locked packages on the first start, and after each change of the lock file. Runs on any installed
// version of Node.

import { createHash } from "node:crypto"
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { uptime } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import { explainError, hasBinaries, install, removeOldNodes } from "./install.mjs"
import { say } from "./texts.mjs"

const root = fileURLToPath(new URL("..", import.meta.url))
const wanted = createHash("sha256")
  .update(readFileSync(join(root, "package-lock.json")))
  .digest("hex")
const stamp = join(root, "node_modules/.installed")
// Outside of node_modules, which npm empties.
const busy = join(root, ".cache/installing")

if (isInstalled()) removeOldNodes()
else {
  const problem = await setUp().catch(explainError)
  if (problem) console.error(problem)
  process.exitCode = problem ? 1 : 0
}

/** Returns a sentence for the user if the packages could not be installed. */
async function setUp() {
  await takeTurn()
  try {
    // Another start may have installed the packages in the meantime.
    const problem = isInstalled() ? undefined : await install()
    if (!problem) writeFileSync(stamp, wanted)
    return problem
  } finally {
    rmSync(busy, { force: true })
  }
}

function isInstalled() {
  return read(stamp) === wanted && hasBinaries()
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
