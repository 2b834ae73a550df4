// Names of files that the server leaves only if it is killed.

import { randomUUID } from "node:crypto"
import { basename } from "node:path"
import { isAlive } from "#server/runtime/process/tree.ts"

/** Whether this is a temporary file or folder of the server, or lies in one. Earlier versions used a hash in the name. */
export const isTemporary = (path: string) =>
  /(^|[\\/])\.kestrune-([\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}(-[^\\/]+)?|[\da-f]{40})($|[\\/])/.test(path)

/** Whether files of the user may have been put aside under this temporary name. It continues after the identifier. */
export const mayHoldOriginals = (path: string) => /^\.kestrune-[\da-f-]{36}-/.test(basename(path))

const ownID = process.pid.toString(16).padStart(8, "0")
/**
 * A UUID without its last group. The first one is the process id, so that other processes can tell whether the file is
 * still being written.
 */
const ownPrefix = `.kestrune-${randomUUID().replace(/^\w+/, ownID).replace(/\w+$/, "")}`

export const temporaryName = () => ownPrefix + randomUUID().replace(/^.*-/, "")

/** Whether the process that wrote a temporary file has ended. After an hour, a process with its id is another one. */
export function isAbandoned(path: string, modifiedMs: number) {
  const name = basename(path)
  if (!isTemporary(name) || name.startsWith(ownPrefix)) return false
  const [, digits = ""] = /^\.kestrune-(.{8})/.exec(name) ?? []
  const writer = Number.parseInt(digits, 16)
  return writer === process.pid || !isAlive(writer) || modifiedMs < Date.now() - 60 * 60 * 1000
}
