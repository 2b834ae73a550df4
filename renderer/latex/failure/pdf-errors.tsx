// The line above a PDF that was made in spite of errors: how many there are, and the way to each.

import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import {
  createCompileFailure,
  type LatexCompileFailureProps
} from "#renderer/latex/failure/compile-failure-controller.ts"
import { ErrorStepper, REPAIR_LABELS } from "#renderer/latex/failure/compile-failure.tsx"
import { LatexCompileLogDialog } from "#renderer/latex/failure/log-dialog.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./pdf-errors.css"

export function LatexPdfErrors(props: LatexCompileFailureProps) {
  const { t, plural } = useLanguage()
  const failure = createCompileFailure(props)
  const count = () => failure.places().length
  const place = () => failure.places()[failure.index()]
  const position = () => {
    const { file = "", line = 0 } = place() ?? {}
    return file && t("quorvel.compile.position", { file, line })
  }

  return (
    <Show when={count() > 0}>
      <section data-component="latex-pdf-errors" aria-label={t("quorvel.compile.pdfErrors")}>
        <Icon name="circle-alert" />
        <strong role="status">{plural("quorvel.compile.errorCount", count())}</strong>
        <Show when={count() > 1}>
          <ErrorStepper failure={failure} disabled={props.locateDisabled} />
        </Show>
        <Button
          size="compact"
          variant="ghost"
          data-slot="repair"
          disabled={!failure.canRepair()}
          onClick={failure.requestRepair}
        >
          {t(`quorvel.compile.${REPAIR_LABELS[failure.repairState()]}`)}
        </Button>
        <button
          type="button"
          data-slot="error"
          title={place()?.message}
          disabled={props.locateDisabled}
          onClick={() => failure.locate(0)}
        >
          <Show when={position()}>{(position) => <span>{position()}</span>}</Show>
          {place()?.message}
        </button>
        <Show when={failure.repairState() === "failed"}>
          <p role="alert">{t("quorvel.compile.fixFailed")}</p>
        </Show>
        <LatexCompileLogDialog
          open={failure.isLogOpen()}
          onOpenChange={failure.setLogOpen}
          log={props.job.log}
          state={props.job.logState}
          onRetry={props.retryLog}
        />
      </section>
    </Show>
  )
}
