/*
 * Turns reported storage failures into error toasts. A failure that can be retried joins the set
 * of its operation, and the toast goes when that set is empty. It needs a reactive owner, whose
 * cleanup ends the listening.
 */
import { onCleanup } from "solid-js"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import { onStorageFailure, type Recovery, type StorageFailure } from "#renderer/platform/storage/failure.ts"

/** Notifies the user while state can't be read or stored. A full disk affects many stores, which share one toast. */
export function showStorageFailures(t: Translator["t"]) {
  const failing = { read: new Set<Recovery>(), write: new Set<Recovery>() }
  const toasts = { read: 0, write: 0 }

  async function show({ operation, recovery }: StorageFailure) {
    const notice = { variant: "error", persistent: true, title: t(`storage.failed.${operation}.title`) } as const
    if (!recovery) return void showToast({ ...notice, description: t("storage.failed.memory.description") })

    // `add` returns the shared set itself, so the retry button also reaches recoveries that join
    // later.
    const waiting = failing[operation].add(recovery)
    toasts[operation] = showToast({
      ...notice,
      description: t(`storage.failed.${operation}.description`),
      actions: [{ label: t("common.retry"), onClick: () => [...waiting].forEach(({ retry }) => retry()) }]
    })
    await recovery.done
    // If two stores fail, the success of the first leaves one recovery here, and the toast stays.
    waiting.delete(recovery)
    if (waiting.size === 0) dismissToast(toasts[operation])
  }

  onCleanup(onStorageFailure(show))
}
