import { onCleanup } from "solid-js"
import type { ConfigProblem } from "#common/records/config/problem.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { getFilename, relativeTo } from "#renderer/kit/path.ts"
import { dismissToast, showToast, type ToastOptions, toasts } from "#renderer/kit/toast/toast.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { isCancelled, isTransient } from "#renderer/sync/read/retry.ts"
import { formatServerError, isConfigError, isCorrectable } from "#renderer/sync/server/error.ts"

/** More lines would cover the message box of a new conversation. */
const maxProblemsShown = 2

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
  /** The notices about causes that the user can correct, by the directory that failed. The server has an empty one. */
  const lastingNotices = new Map<string, number>()
  /** The last notice about settings that were left out, by directory. */
  const leftOutNotices = new Map<string, number>()
  /**
   * The notice that has named a problem. The user's own agents and commands belong to every directory, but are reported
   * only once.
   */
  const reportedProblems = new Map<string, number>()

  function report(what: string, failure: unknown, toast: ToastOptions) {
    if (isDisposed) return undefined
    console.error(`Failed to load ${what}`, failure)
    // The window already says that the connection is lost, and everything is loaded again when it is restored.
    if (isStreamLost() && isTransient(failure)) return undefined
    return showToast({ variant: "error", description: formatServerError(failure, t), ...toast })
  }

  /**
   * A missing folder or a mistake in a configuration file makes almost all loads fail. It has one notice, which stays
   * while the user corrects it.
   */
  function reportCorrectableFailure(directory: string, failure: unknown) {
    // A missing folder is loaded again with the next prompt. A button would make its notice cover a draft's own one.
    const toast = isConfigError(failure)
      ? {
          title: t("toast.config.failed.title"),
          actions: [{ label: t("toast.models.loadFailed.retry"), onClick: reload }]
        }
      : { title: t("toast.project.reloadFailed.title", { project: getFilename(directory) }) }
    const notice = report(directory || "the configuration", failure, { ...toast, persistent: true })
    if (notice !== undefined) lastingNotices.set(directory, notice)
  }

  return {
    reportServerFailure(failure: unknown) {
      if (isCorrectable(failure)) return reportCorrectableFailure("", failure)
      report("the server's data", failure, { title: t("common.requestFailed") })
    },
    reportDirectoryFailure(directory: string, failure: unknown) {
      if (isCorrectable(failure)) return reportCorrectableFailure(directory, failure)
      report(directory, failure, { title: t("toast.project.reloadFailed.title", { project: getFilename(directory) }) })
    },
    reportSessionsFailure(directory: string, failure: unknown) {
      if (isCorrectable(failure)) return reportCorrectableFailure(directory, failure)
      report("sessions", failure, { title: t("toast.session.listFailed.title", { project: getFilename(directory) }) })
    },
    /**
     * Reports the settings that the server has left out because of their errors. While the notice of a directory is open,
     * new problems join it, and corrected ones leave it.
     */
    reportLeftOut(directory: string, problems: readonly ConfigProblem[]) {
      if (isDisposed) return
      const open = toasts().find(({ id }) => id === leftOutNotices.get(directory))
      const named = problems.filter((problem) =>
        [undefined, open?.id].includes(reportedProblems.get(JSON.stringify(problem)))
      )
      const explain = ({ name, data }: ConfigProblem) =>
        formatServerError({ name, data: { ...data, path: relativeTo(directory, pathKey(data.path)) } }, t)
      const more = named.length - maxProblemsShown
      const description = [
        ...named.slice(0, maxProblemsShown).map(explain),
        ...(more > 0 ? [t("toast.config.leftOut.more", { count: more })] : [])
      ].join("\n")
      if (open?.options().description === description) return
      if (open) dismissToast(open.id)
      if (named.length === 0) return
      const notice = showToast({
        icon: "warning",
        title: t("toast.config.leftOut.title"),
        description,
        persistent: true
      })
      leftOutNotices.set(directory, notice)
      named.forEach((problem) => reportedProblems.set(JSON.stringify(problem), notice))
    },
    /** Once the cause is corrected, loads everything that has failed because of it. */
    clearCorrectedFailure(directory: string) {
      const notice = lastingNotices.get(directory)
      if (notice === undefined) return
      lastingNotices.delete(directory)
      dismissToast(notice)
      reload()
    },
    reportProvidersFailure(failure: unknown, retryLoad: () => Promise<void>) {
      // `reportDirectoryFailure` reports these, as nothing of the directory can be loaded.
      if (isCorrectable(failure)) return
      report("provider catalog", failure, {
        subjectID: server,
        title: t("toast.models.loadFailed.title"),
        description: t(`toast.models.loadFailed.${isCancelled(failure) ? "interrupted" : "description"}`),
        actions: [{ label: t("toast.models.loadFailed.retry"), onClick: () => void retryLoad() }]
      })
    }
  }
}
