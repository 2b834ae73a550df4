import { onCleanup } from "solid-js"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { onStorageFailure } from "./failure.ts"

/** Tells the user when state can't be read or stored. A full disk fails many stores, which share one notice. */
export function showStorageFailures(t: Translator["t"]) {
  const retries = new Set<() => void>()

  function retryAll() {
    const waiting = [...retries]
    retries.clear()
    for (const retry of waiting) retry()
  }

  const stop = onStorageFailure(({ operation, retry }) => {
    if (retry) retries.add(retry)
    showToast({
      variant: "error",
      persistent: true,
      title: t(`storage.failed.${operation}.title`),
      description: t(`storage.failed.${retry ? operation : "memory"}.description`),
      actions: retry && [{ label: t("common.retry"), onClick: retryAll }]
    })
  })
  onCleanup(stop)
}
