import { Match, Switch, untrack } from "solid-js"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { formatServerError, isConfigError, serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { TerminalList } from "#renderer/terminal/list/terminal-list.ts"
import { TerminalFailure } from "#renderer/terminal/view/failure.tsx"
import { createTerminalView } from "#renderer/terminal/view/terminal-view-controller.ts"
import "./terminal.css"

/** Shows one terminal for as long as it is mounted. */
export function Terminal(props: { list: TerminalList; id: string }) {
  const { t } = useLanguage()
  let container!: HTMLDivElement
  const view = untrack(() => createTerminalView(props.list, props.id, () => container))
  const hasStatus = (...kinds: string[]) => kinds.includes(view.status().kind)
  const isSlow = createDelayedPending(() => hasStatus("connecting", "waiting"), 600)

  function cause() {
    const status = view.status()
    return "cause" in status ? status.cause : undefined
  }

  function waitingText() {
    if (hasStatus("connecting")) return t("terminal.loading")
    const status = serverErrorStatus(cause())
    // A mistake in a configuration file has a notice of its own.
    if (status === undefined || isConfigError(cause())) return t("terminal.reconnecting")
    const reason =
      status === 403 ? t("terminal.connectTicket.csrfError") : t("terminal.connectTicket.statusError", { status })
    return t("terminal.reconnecting.refused", { reason })
  }

  function failureText() {
    const failure = hasStatus("broken") ? cause() : props.list.startFailure()
    return failure ? t("terminal.startFailed", { reason: formatServerError(failure, t) }) : t("terminal.gone")
  }

  return (
    <div id={`terminal-wrapper-${props.id}`} data-component="terminal-view" data-status={view.status().kind}>
      <div ref={container} data-component="terminal" onClick={view.focus} />
      <Switch>
        <Match when={isSlow()}>
          <LoadingStatus>{waitingText()}</LoadingStatus>
        </Match>
        <Match when={hasStatus("broken", "missing", "exited")}>
          <TerminalFailure onRetry={view.retry}>{failureText()}</TerminalFailure>
        </Match>
      </Switch>
    </div>
  )
}
