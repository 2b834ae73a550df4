/*
 * Turns one failure into a title, a description, the formatted chain of causes and a way to go on.
 * An Error that carries `localServerStartup` counts as a failed server start: it switches the
 * texts, and makes the main button restart the app instead of reloading the page. When mounted,
 * the page also passes the failure to the console and to the platform, if that can record it.
 */
import { createSignal, onMount, Show } from "solid-js"
import { NO_FILE_LOCKS } from "#common/phrases/no-locks.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { formatErrorChain } from "#renderer/platform/error/chain.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import "./error-page.css"

/** Shows a failure that the page can't recover from, and logs it. */
export function ErrorPage(props: { error: unknown }) {
  const platform = usePlatform()
  const { t } = useLanguage()
  // Reads the prop inside a function, so that Solid can track it where the markup calls this.
  const details = () => formatErrorChain(props.error, t)
  const isServerStart = () => props.error instanceof Error && "localServerStartup" in props.error
  function description() {
    if (!isServerStart()) return "error.page.description"
    // Searches the whole formatted chain, so the phrase is found in a cause as well.
    return details().includes(NO_FILE_LOCKS) ? "error.page.server.noLocks" : "error.page.server.description"
  }
  const [exported, setExported] = createSignal("")

  onMount(() => {
    console.error(props.error)
    // Without the optional method the whole expression is skipped, `catch` included. A rejected
    // recording is only logged, and the page stays as it is.
    platform.recordFatalRendererError?.(details()).catch(logFailure("record the error"))
  })

  // Success and failure both end as text in `exported`, which the status element below shows.
  const exportLogs = () =>
    platform.exportDebugLogs?.().then(
      (path) => setExported(t("error.page.logsExported", { path })),
      (error: Error) => setExported(t("error.page.logsFailed", { message: error.message }))
    )

  return (
    <div data-component="error-page" role="alert">
      <div data-slot="column">
        <Icon name="circle-alert" size="large" />
        <h1>{t(isServerStart() ? "error.page.server.title" : "error.page.title")}</h1>
        <p>{t(description())}</p>
        <pre tabindex="0" aria-label={t("error.page.details")}>
          {details()}
        </pre>
        <div data-slot="actions">
          <Button variant="contrast" onClick={() => (isServerStart() ? platform.restart() : platform.reload())}>
            {t(isServerStart() ? "error.page.action.restart" : "error.page.action.reload")}
          </Button>
          <Show when={platform.exportDebugLogs}>
            <Button onClick={exportLogs}>{t("error.page.action.exportLogs")}</Button>
          </Show>
        </div>
        <p data-slot="exported" role="status">
          {exported()}
        </p>
      </div>
    </div>
  )
}
