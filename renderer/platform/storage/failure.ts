import { STORAGE_EXPIRED } from "#common/bridge.ts"
import type { Platform } from "../platform.ts"

export interface StorageFailure {
  operation: "read" | "write"
  error: unknown
  retry: () => void
}

const RETRY_DELAYS_MS = [1000, 2000, 4000]
const listeners = new Set<(failure: StorageFailure) => void>()

/** Tells of state that could not be read or stored although it was tried several times. */
export function onStorageFailure(listener: (failure: StorageFailure) => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Repeats what has failed after 1, 2 and 4 s, and then reports it. */
export function createRetry(key: string, platform: Platform) {
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function failed(failure: StorageFailure) {
    console.warn(`Could not ${failure.operation} the stored "${key}"`, failure.error)
    // The account has changed under this page, and only a new page is given access to the new one.
    if (failure.operation === "write" && String(failure.error).includes(STORAGE_EXPIRED)) return platform.reload()
    const delay = RETRY_DELAYS_MS[failures++]
    clearTimeout(timer)
    if (delay !== undefined) timer = setTimeout(failure.retry, delay)
    else if (failures === RETRY_DELAYS_MS.length + 1 || failure.operation === "write")
      for (const listener of listeners) listener(failure)
  }

  function succeeded() {
    failures = 0
    clearTimeout(timer)
  }

  return { failed, succeeded, exhausted: () => failures > RETRY_DELAYS_MS.length }
}
