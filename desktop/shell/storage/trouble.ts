// What goes wrong with stored data while nobody waits for an answer, and the user must still hear of.

import { EventEmitter } from "node:events"
import { moveSync } from "#common/held.ts"
import { timeStamp, write } from "#desktop/shell/log/log.ts"

export const storageTrouble = new EventEmitter<{
  damaged: [keptAt: string]
  unwritable: [error: unknown]
  unsaved: [title: string, keptAt: string | undefined]
}>()

const RETRY_MS = 3000
/** The files whose last write has failed. */
const failing = new Set<string>()

/** Keeps a file that can't be read under another name, where nothing overwrites it. */
export function setAside(file: string) {
  const keptAt = `${file}.damaged-${timeStamp()}`
  moveSync(file, keptAt)
  write("storage", "set a damaged file aside", { keptAt }, "error")
  storageTrouble.emit("damaged", keptAt)
  return keptAt
}

/** Runs `save` now or after a delay, and again until it works. However many files fail, the user is told once. */
export function createSaver(file: string, save: () => void) {
  let timer: NodeJS.Timeout | undefined
  const later = (delayMs: number) => void (timer ??= setTimeout(now, delayMs).unref())

  function now() {
    clearTimeout(timer)
    timer = undefined
    try {
      save()
      failing.delete(file)
    } catch (error) {
      if (!failing.has(file)) write("storage", "failed to save", { file, error }, "error")
      if (failing.size === 0) storageTrouble.emit("unwritable", error)
      failing.add(file)
      later(RETRY_MS)
    }
  }

  return {
    now,
    later,
    /** Saves what waits. */
    flush: () => void (timer && now()),
    /** A last attempt, and none after it. */
    close() {
      if (timer) now()
      clearTimeout(timer)
      failing.delete(file)
    }
  }
}
