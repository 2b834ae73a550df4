// Names of files that the server leaves only if it is killed.

import { randomUUID } from "node:crypto"
import { readFileSync, writeFileSync } from "node:fs"
import { basename, join } from "node:path"
import { Path } from "#server/runtime/global.ts"
import { isAlive } from "#server/runtime/process/tree.ts"

/** Whether this is a temporary file or folder of the server, or lies in one. Earlier versions used a hash in the name. */
export const isTemporary = (path: string) =>
  /(^|[\\/])\.kestrune-([\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}(-[^\\/]+)?|[\da-f]{40})($|[\\/])/.test(path)

/** Whether the path is temporary, or the name under which Syncthing receives a file. */
export const isUnfinished = (path: string) =>
  isTemporary(path) || /(^|[\\/])(\.syncthing\.|~syncthing~)[^\\/]+\.tmp$/.test(path)

/** Whether files of the user may have been put aside under this temporary name. It continues after the identifier. */
export const mayHoldOriginals = (path: string) => /^\.kestrune-[\da-f-]{36}-/.test(basename(path))

const ownID = process.pid.toString(16).padStart(8, "0")
const computerID = readComputerID()
/**
 * A UUID without its last group. The first one is the process id, so that other processes can tell whether the file is
 * still being written. The second one is the computer's: a synchroniser may bring the file to another one, where it has to
 * stay. The version of the UUID, 8, says so, as earlier versions named no computer.
 */
const ownPrefix = `.kestrune-${randomUUID()
  .replace(/^\w+-\w+-\w/, `${ownID}-${computerID}-8`)
  .replace(/\w+$/, "")}`

function readComputerID() {
  const file = join(Path.state, "computer-id")
  try {
    writeFileSync(file, randomUUID().slice(0, 4), { flag: "wx" })
  } catch {
    // It exists already.
  }
  try {
    return /^[\da-f]{4}$/.exec(readFileSync(file, "utf8"))?.[0] ?? "0000"
  } catch {
    return "0000"
  }
}

export const temporaryName = () => ownPrefix + randomUUID().replace(/^.*-/, "")

const hourMs = 60 * 60 * 1000
/** By then, the other computer has been started again, or never will be. */
const maxForeignMs = 30 * 24 * hourMs

/** Whether the process that wrote a temporary file has ended. After an hour, a process with its id is another one. */
export function isAbandoned(path: string, modifiedMs: number) {
  const name = basename(path)
  if (!isTemporary(name) || name.startsWith(ownPrefix)) return false
  const [, digits = "", computer, version] = /^\.kestrune-(.{8})-(.{4})-(.)/.exec(name) ?? []
  const isForeign = version === "8" && computer !== computerID
  if (isForeign) return modifiedMs < Date.now() - maxForeignMs
  const writer = Number.parseInt(digits, 16)
  return writer === process.pid || !isAlive(writer) || modifiedMs < Date.now() - hourMs
}
