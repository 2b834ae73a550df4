import { onCleanup } from "solid-js"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { showToast, type ToastOptions } from "#renderer/kit/toast/toast.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { isCancelled, isTransient } from "#renderer/sync/read/retry.ts"
import { formatServerError, missingFolder } from "#renderer/sync/server/error.ts"

export type Notices = ReturnType<typeof createNotices>

/** Shows the failures of background loads. Stops with the reactive owner, which cancels all loads. */
export function createNotices(t: Translator["t"], server: ServerScope, isStreamLost: () => boolean) {
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  function report(what: string, failure: unknown, toast: ToastOptions) {
    if (isDisposed) return
    console.error(`Failed to load ${what}`, failure)
    // The window already says that the connection is lost, and everything is loaded again when it is restored.
    if (isStreamLost() && isTransient(failure)) return
    showToast({ variant: "error", description: formatServerError(failure, t), ...toast })
  }

  return {
    serverFailed: (failure: unknown) => report("the server's data", failure, { title: t("common.requestFailed") }),
    directoryFailed: (directory: string, failure: unknown) =>
      report(directory, failure, { title: t("toast.project.reloadFailed.title", { project: getFilename(directory) }) }),
    sessionsFailed: (directory: string, failure: unknown) =>
      report("sessions", failure, { title: t("toast.session.listFailed.title", { project: getFilename(directory) }) }),
    providersFailed(failure: unknown, again: () => Promise<void>) {
      // `directoryFailed` reports a missing directory.
      if (missingFolder(failure)) return
      report("provider catalog", failure, {
        subjectID: server,
        title: t("toast.models.loadFailed.title"),
        description: t(`toast.models.loadFailed.${isCancelled(failure) ? "interrupted" : "description"}`),
        actions: [{ label: t("toast.models.loadFailed.retry"), onClick: () => void again() }]
      })
    }
  }
}
