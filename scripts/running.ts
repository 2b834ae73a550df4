// Finds programs of this user that are running already: a start must not replace their files.

import { globSync, readdirSync, readlinkSync, realpathSync } from "node:fs"
import { homedir } from "node:os"
import { join } from "node:path"
import { isInUse, isLocked } from "#common/node/lock-file.ts"
import { say } from "./texts.mjs"

const build = join(import.meta.dirname, "../dist")

/** Where the server keeps its data that `npm start` runs without a display. */
export const serverDataFolder = () => join(process.env["XDG_DATA_HOME"] || join(homedir(), ".local/share"), "kestrune")

/**
 * Returns a sentence for the user if a program runs from this folder, which would lose its files in an update. With
 * `userData`, also if an app from another folder uses that: a start would only bring its window forward.
 */
export function explainRunning(userData?: string) {
  const isInTheWay = isInUse(build) || (userData && findLock(userData, "agent-accounts/*/data/kestrune/*.db-servers/*"))
  return isInTheWay ? (explainServer() ?? say("otherVersionRuns")) : undefined
}

/** Returns a sentence for the user if a server is running that has the same conversations as a new one. */
export function explainServer() {
  const lock = findLock(serverDataFolder(), "*.db-servers/*")
  if (!lock) return undefined
  const owner = ownerOf(lock)
  return say("serverRuns", { command: owner ? `kill ${owner}` : "Ctrl+C" })
}

/** Every running server has a file beside its database locked. */
const findLock = (folder: string, files: string) =>
  globSync(files, { cwd: folder })
    .map((file) => join(folder, file))
    .find(isLocked)

/** Linux alone names the process. Computers of a cluster share home folders, so it can also be on another one. */
function ownerOf(lock: string) {
  if (process.platform !== "linux") return undefined
  const file = realpathSync(lock)
  return readdirSync("/proc").find((id) => /^\d+$/.test(id) && openFiles(id).includes(file))
}

function openFiles(processID: string) {
  const folder = `/proc/${processID}/fd`
  try {
    return readdirSync(folder).map((name) => readlinkSync(join(folder, name)))
  } catch {
    // The process belongs to another user, or has just closed a file or ended.
    return []
  }
}

// A program of its own, because install.mjs may run on a Node that can't import this file.
if (import.meta.main) process.stdout.write(explainRunning() ?? "")
