// Notes when each snapshot was taken: a step uses its snapshots before the conversation refers to them. The caller must
// hold the lock of the store.

import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { appendFile } from "node:fs/promises"
import { join } from "node:path"
import { retryWhileInUse } from "#common/node/file-in-use.ts"

const fileIn = (gitDirectory: string) => join(gitDirectory, "captures")

export const noteCapture = (gitDirectory: string, hash: string) =>
  retryWhileInUse(() => appendFile(fileIn(gitDirectory), `${Date.now()} ${hash}\n`))

/** Returns the snapshots that were taken since, and forgets the others if the disk has room for the new list. */
export function capturesSince(gitDirectory: string, timeMs: number) {
  let text = ""
  try {
    text = readFileSync(fileIn(gitDirectory), "utf8")
  } catch {
    // Earlier versions took no notes.
    return []
  }
  const captures = Array.from(text.matchAll(/^(\d+) (\w+)$/gm), ([line, time, hash = ""]) => ({ line, time, hash }))
  const recent = captures.filter(({ time }) => Number(time) >= timeMs)
  const temporary = `${fileIn(gitDirectory)}.new`
  try {
    writeFileSync(temporary, recent.map(({ line }) => `${line}\n`).join(""))
    renameSync(temporary, fileIn(gitDirectory))
  } catch {
    rmSync(temporary, { force: true })
  }
  return [...new Set(recent.map(({ hash }) => hash))]
}
