// Detects within milliseconds, and without starting git, that nothing in a small folder has changed.

import { lstatSync, readdirSync } from "node:fs"
import { coarseStepMs, isCoarseTime } from "#server/runtime/file/coarse-time.ts"

export type Fingerprint = readonly (string | number)[]

/** Synchronous calls are several times faster here. If a folder takes longer than this, git has to check it. */
const budgetMs = 20

/**
 * Returns undefined if the folder is too large or slow, or if it changed so recently that another change could have the
 * same timestamp.
 */
export function takeFingerprint(directory: string, isSkipped: (path: string) => boolean): Fingerprint | undefined {
  const deadline = performance.now() + budgetMs
  const now = Date.now()
  const facts: (string | number)[] = []
  const folders = [directory]
  try {
    for (const folder of folders) {
      for (const name of readdirSync(folder)) {
        if (name === ".git") continue
        const path = `${folder}/${name}`
        const found = lstatSync(path)
        if (performance.now() > deadline) return undefined
        facts.push(name, found.ino)
        if (found.isDirectory()) {
          if (!isSkipped(path)) folders.push(path)
          continue
        }
        if (now - found.ctimeMs < timestampStepMs(found.ctimeMs)) return undefined
        facts.push(found.size, found.mtimeMs, found.ctimeMs)
      }
      facts.push("/")
    }
    return facts
  } catch {
    // Git can handle unreadable files.
    return undefined
  }
}

export const isSame = (one: Fingerprint | undefined, other: Fingerprint | undefined) =>
  one !== undefined && one.length === other?.length && one.every((fact, index) => fact === other[index])

export const timestampStepMs = (time: number) => (isCoarseTime(time) ? coarseStepMs : 20)
