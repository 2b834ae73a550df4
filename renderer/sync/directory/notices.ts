import { onCleanup } from "solid-js"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { dismissToast, showToast, type ToastOptions } from "#renderer/kit/toast/toast.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { isCancelled, isTransient } from "#renderer/sync/read/retry.ts"
import { formatServerError, isConfigError, missingFolder } from "#renderer/sync/server/error.ts"

export type Notices = ReturnType<typeof createNotices>

/**
 * Shows the failures of background loads. Stops with the reactive owner, which cancels all loads. `reload` loads
 * everything again.
 */
export function createNotices(
  t: Translator["t"],
  server: ServerScope,
  { isStreamLost, reload }: { isStreamLost: () => boolean; reload: () => void }
) {
  let isDisposed = false
  onCleanup(() => (isDisposed = true))
  /** The notices about configuration files, by the directory that failed. The server itself has an empty one. */
  const configNotices = new Map<string, number>()

  function report(what: string, failure: unknown, toast: ToastOptions) {
    if (isDisposed) return undefined
    console.error(`Failed to load ${what}`, failure)
    // The window already says that the connection is lost, and everything is loaded again when it is restored.
    if (isStreamLost() && isTransient(failure)) return undefined
    return showToast({ variant: "error", description: formatServerError(failure, t), ...toast })
  }

  /** Almost all loads fail with the same mistake. It has one notice, which stays while the user corrects the file. */
  function reportConfigFailure(directory: string, failure: unknown) {
    const notice = report("the configuration", failure, {
      title: t("toast.config.failed.title"),
      persistent: true,
      actions: [{ label: t("toast.models.loadFailed.retry"), onClick: reload }]
    })
    if (notice !== undefined) configNotices.set(directory, notice)
  }

  return {
    reportServerFailure(failure: unknown) {
      if (isConfigError(failure)) return reportConfigFailure("", failure)
      report("the server's data", failure, { title: t("common.requestFailed") })
    },
    reportDirectoryFailure(directory: string, failure: unknown) {
      if (isConfigError(failure)) return reportConfigFailure(directory, failure)
      report(directory, failure, { title: t("toast.project.reloadFailed.title", { project: getFilename(directory) }) })
    },
    reportSessionsFailure(directory: string, failure: unknown) {
      if (isConfigError(failure)) return reportConfigFailure(directory, failure)
      report("sessions", failure, { title: t("toast.session.listFailed.title", { project: getFilename(directory) }) })
    },
    /** Once a file is corrected, loads everything that has failed because of it. */
    clearConfigFailure(directory: string) {
      const notice = configNotices.get(directory)
      if (notice === undefined) return
      configNotices.delete(directory)
      dismissToast(notice)
      reload()
    },
    reportProvidersFailure(failure: unknown, retryLoad: () => Promise<void>) {
      // `reportDirectoryFailure` reports these, as nothing of the directory can be loaded.
      if (missingFolder(failure) || isConfigError(failure)) return
      report("provider catalog", failure, {
        subjectID: server,
        title: t("toast.models.loadFailed.title"),
        description: t(`toast.models.loadFailed.${isCancelled(failure) ? "interrupted" : "description"}`),
        actions: [{ label: t("toast.models.loadFailed.retry"), onClick: () => void retryLoad() }]
      })
    }
  }
}
