/*
 * Shows the compile log in a dialog from which it can be copied, and reports when the log is
 * loading or unavailable. The status part also stands alone, so the failure view can offer a retry
 * without opening the dialog. The result of a copy belongs to the log on display: it is cleared
 * when the dialog opens or closes or the log changes.
 */
import { createComputed, createMemo, createSignal, Match, on, Show, Switch } from "solid-js"
import { writeClipboard } from "#renderer/kit/clipboard.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { LatexLogState } from "#renderer/latex/compile/job.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./log-dialog.css"

interface LogStatusProps {
  state: LatexLogState
  /** Undefined without a job whose log could be loaded. */
  onRetry?: (() => void) | undefined
}

interface LatexCompileLogDialogProps extends LogStatusProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  log: string
}

export function LatexCompileLogDialog(props: LatexCompileLogDialogProps) {
  const { t } = useLanguage()
  const { copyResult, copy } = createLogCopy(props)
  // Empty while loading or after a failure, because the status above the log already tells this.
  const placeholder = () => (props.state === "loading" || props.state === "failed" ? "" : t("quorvel.latex.logEmpty"))
  return (
    <ControlledDialog
      open={props.open}
      onOpenChange={props.onOpenChange}
      title={t("quorvel.latex.log")}
      size="x-large"
      bodyLayout="edge-to-edge"
      footer={
        <div data-component="latex-log-actions">
          <Show when={copyResult() === "copied"}>
            <p role="status">{t("quorvel.latex.logCopied")}</p>
          </Show>
          <Show when={copyResult() === "failed"}>
            <p role="alert">{t("quorvel.latex.logCopyFailed")}</p>
          </Show>
          <Button size="small" icon="copy" disabled={!props.log || props.state === "loading"} onClick={copy}>
            {t("quorvel.latex.copyLog")}
          </Button>
          <Button size="small" onClick={() => props.onOpenChange(false)}>
            {t("common.close")}
          </Button>
        </div>
      }
    >
      <div data-component="latex-log">
        <LogStatus state={props.state} onRetry={props.onRetry} />
        <pre role="region" tabIndex={0} aria-label={t("quorvel.latex.log")}>
          {props.log || placeholder()}
        </pre>
      </div>
    </ControlledDialog>
  )
}

/** Renders nothing once the log is loaded. */
export function LogStatus(props: LogStatusProps) {
  const { t } = useLanguage()
  // An idle log counts as unavailable only if there is a way to load it. Idle without onRetry
  // matches neither case and renders nothing.
  return (
    <Switch>
      <Match when={props.state === "loading"}>
        <div data-component="latex-log-status">
          <DelayedLoadingStatus>{t("quorvel.compile.loading")}</DelayedLoadingStatus>
        </div>
      </Match>
      <Match when={props.state === "failed" || (props.state === "idle" && props.onRetry)}>
        <div data-component="latex-log-status">
          <span role="status">{t("quorvel.compile.unavailable")}</span>
          <Show when={props.onRetry}>
            <Button size="compact" onClick={() => props.onRetry?.()}>
              {t("common.retry")}
            </Button>
          </Show>
        </div>
      </Match>
    </Switch>
  )
}

function createLogCopy(props: { open: boolean; log: string }) {
  const [copyResult, setCopyResult] = createSignal<"copied" | "failed">()
  const freshness = createFreshness()

  async function copy() {
    // Makes earlier copies outdated, so after two quick clicks only the second one reports its
    // result.
    const isCurrent = freshness.supersede()
    setCopyResult(undefined)
    const isCopied = await writeClipboard(props.log)
    if (isCurrent()) setCopyResult(isCopied ? "copied" : "failed")
  }

  // False while the dialog is closed and the log text while it is open, so one value covers both
  // changes. An empty log still differs from a closed dialog, since "" is not false.
  const shownLog = createMemo(() => props.open && props.log)
  createComputed(
    on(shownLog, () => {
      // Clearing the result alone wouldn't be enough: a copy still under way would set it again
      // afterwards, for a log that is no longer shown.
      freshness.invalidate()
      setCopyResult(undefined)
    })
  )
  return { copyResult, copy }
}
