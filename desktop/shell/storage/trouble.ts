// Reports problems with stored data that occur while no caller is waiting.

import { EventEmitter } from "node:events"
import { moveSync } from "#common/node/file-in-use.ts"
import type { Recovery } from "#common/node/sqlite-recovery.ts"
import { timeStamp, write } from "#desktop/shell/log/log.ts"

export const storageTrouble = new EventEmitter<{
  damaged: [keptAt: string]
  unwritable: [error: unknown]
  unsaved: [title: string, keptAt: string | undefined]
  /** A damaged database was replaced. */
  recovered: [content: "conversations" | "library", recovery: Recovery]
  /** A part of the conversations can't be read. The next start recovers the others. */
  unreadable: []
}>()

const RETRY_MS = 3000
/** The files whose last write has failed. */
const failingFiles = new Set<string>()

/** Renames an unreadable file, so that it isn't overwritten. */
export function renameDamagedFile(file: string) {
  const keptAt = `${file}.damaged-${timeStamp()}`
  moveSync(file, keptAt)
  write("storage", "set a damaged file aside", { keptAt }, "error")
  storageTrouble.emit("damaged", keptAt)
  return keptAt
}

/**
 * Runs `save` immediately or after a delay, and repeats it until it succeeds. The user is notified only once, even if
 * several files fail.
 */
export function createSaver(file: string, save: () => void) {
  let timer: NodeJS.Timeout | undefined
  const saveLater = (delayMs: number) => void (timer ??= setTimeout(saveNow, delayMs).unref())

  function saveNow() {
    clearTimeout(timer)
    timer = undefined
    try {
      save()
      failingFiles.delete(file)
    } catch (error) {
      if (!failingFiles.has(file)) write("storage", "failed to save", { file, error }, "error")
      if (failingFiles.size === 0) storageTrouble.emit("unwritable", error)
      failingFiles.add(file)
      saveLater(RETRY_MS)
    }
  }

  return {
    saveNow,
    saveLater,
    /** Saves pending changes. */
    flush: () => void (timer && saveNow()),
    /** Makes a last attempt to save, without further retries. */
    close() {
      if (timer) saveNow()
      clearTimeout(timer)
      failingFiles.delete(file)
    }
  }
}
