import { onCleanup } from "solid-js"
import { STORAGE_EXPIRED } from "#common/bridge/bridge.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"

interface StorageFailure {
  operation: "read" | "write"
  /** Undefined if a retry can't help. */
  recovery?: Recovery
}

interface Recovery {
  retry: () => void
  /** Resolves when the operation has finally succeeded. */
  done: Promise<void>
}

const RETRY_DELAYS_MS = [1000, 2000, 4000]
const listeners = new Set<(failure: StorageFailure) => void>()

/** Reports state that could not be read or stored, after the automatic retries have failed. */
function onStorageFailure(listener: (failure: StorageFailure) => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const reportStorageFailure = (failure: StorageFailure) => listeners.forEach((listener) => listener(failure))

/** Returns a handler for `catch`. Expired account storage is no error, because the page is about to be replaced. */
export const logStorageFailure = (failure: string) => (error: unknown) => {
  if (!isExpiry(error)) console.warn(failure, error)
}

const isExpiry = (error: unknown) => String(error).includes(STORAGE_EXPIRED)

/** Retries a failed operation after 1, 2 and 4 s, and then reports the failure once. */
export function createRetry(operation: StorageFailure["operation"], key: string, platform: Platform) {
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let recovered: PromiseWithResolvers<void> | undefined

  function handleFailure(error: unknown, runAgain: () => unknown) {
    // The account has changed, and only a reloaded page gets access to the storage of the new one.
    if (operation === "write" && isExpiry(error)) return platform.reload()
    logStorageFailure(`Could not ${operation} the stored "${key}"`)(error)
    clearTimeout(timer)
    const delay = RETRY_DELAYS_MS[failures]
    if (delay !== undefined) timer = setTimeout(runAgain, delay)
    else if (failures === RETRY_DELAYS_MS.length) {
      recovered ??= Promise.withResolvers()
      reportStorageFailure({ operation, recovery: { retry, done: recovered.promise } })
    }
    failures++

    function retry() {
      // Allows one attempt, and reports it if that fails too.
      failures = RETRY_DELAYS_MS.length
      runAgain()
    }
  }

  function reset() {
    failures = 0
    clearTimeout(timer)
    recovered?.resolve()
    recovered = undefined
  }

  return { handleFailure, reset, isExhausted: () => failures > RETRY_DELAYS_MS.length }
}

/** Notifies the user while state can't be read or stored. A full disk affects many stores, which share one toast. */
export function showStorageFailures(t: Translator["t"]) {
  const failing = { read: new Set<Recovery>(), write: new Set<Recovery>() }
  const toasts = { read: 0, write: 0 }

  async function show({ operation, recovery }: StorageFailure) {
    const notice = { variant: "error", persistent: true, title: t(`storage.failed.${operation}.title`) } as const
    if (!recovery) return void showToast({ ...notice, description: t("storage.failed.memory.description") })

    const waiting = failing[operation].add(recovery)
    toasts[operation] = showToast({
      ...notice,
      description: t(`storage.failed.${operation}.description`),
      actions: [{ label: t("common.retry"), onClick: () => [...waiting].forEach(({ retry }) => retry()) }]
    })
    await recovery.done
    waiting.delete(recovery)
    if (waiting.size === 0) dismissToast(toasts[operation])
  }

  onCleanup(onStorageFailure(show))
}
