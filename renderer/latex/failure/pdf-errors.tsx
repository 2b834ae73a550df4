// The line above a PDF that was made in spite of errors: how many there are, and what each of them means.

import { createMemo, createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import {
  type CompileFailure,
  createCompileFailure,
  type LatexCompileFailureProps
} from "#renderer/latex/failure/compile-failure-controller.ts"
import { ErrorStepper, REPAIR_LABELS } from "#renderer/latex/failure/compile-failure.tsx"
import { explainLatexError } from "#renderer/latex/failure/diagnosis.ts"
import { LatexFinding } from "#renderer/latex/failure/finding.tsx"
import { LatexCompileLogDialog } from "#renderer/latex/failure/log-dialog.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./pdf-errors.css"

/**
 * Draws nothing while `places()` is empty, so the log dialog inside it is gone then too. One
 * controller serves all the children: the stepper, the repair button and `SelectedError` receive
 * or read the same `failure`, and both the selected index and the open state of the log live
 * there. The stepper appears from two errors on, since with one there is nothing to step through.
 */
export function LatexPdfErrors(props: LatexCompileFailureProps) {
  const { t, plural } = useLanguage()
  const failure = createCompileFailure(props)
  // A function, not a constant: a Solid component body runs once, so a number read here would stay
  // the same after the next compile.
  const count = () => failure.places().length

  // The condition is a boolean, so going from 3 errors to 2 updates the text in place. Only
  // reaching 0 removes the section, and with it the state inside `SelectedError`.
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
        <SelectedError failure={failure} disabled={props.locateDisabled} />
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

/**
 * Shows the error at the controller's index, with its explanation folded away until the user asks
 * for it.
 */
function SelectedError(props: { failure: CompileFailure; disabled: boolean }) {
  const { t } = useLanguage()
  // Belongs to the component and not to one error, so an open explanation stays open while the
  // user steps to another error.
  const [isExplained, setExplained] = createSignal(false)
  // Undefined when the index has no place, for instance if the list shrinks. Hence the optional
  // reads below, which fall back to an empty message.
  const error = createMemo(() => props.failure.places()[props.failure.index()])
  const message = () => error()?.message ?? ""
  // Without a recognised cause, both the headline and the explanation show the raw message
  // instead. With one, the raw message is still in the button's tooltip and is passed on as
  // evidence.
  const cause = createMemo(() => explainLatexError(message()))

  // An error without a file gets no position button, as there is nowhere to jump to.
  return (
    <>
      <div data-slot="error">
        <Show when={error()?.file}>
          {(file) => (
            <button
              type="button"
              data-slot="position"
              disabled={props.disabled}
              onClick={() => props.failure.locate(0)}
            >
              {t("quorvel.compile.position", { file: file(), line: error()?.line ?? 0 })}
            </button>
          )}
        </Show>
        <button
          type="button"
          data-slot="cause"
          title={message()}
          aria-expanded={isExplained()}
          onClick={() => setExplained(!isExplained())}
        >
          <Show when={cause()} fallback={<span data-slot="message">{message()}</span>}>
            {(cause) => (
              <span>
                {t(`quorvel.diagnosis.${cause().key}.title`)} <code>{cause().name}</code>
              </span>
            )}
          </Show>
          <Icon name={isExplained() ? "chevron-up" : "chevron-down"} size="small" />
        </button>
      </div>
      <Show when={isExplained()}>
        <div data-slot="explanation">
          {/* A message of the service itself says what to do. */}
          <Show when={cause()} fallback={<pre>{message()}</pre>}>
            {(cause) => <LatexFinding finding={{ key: cause().key, evidence: message() }} />}
          </Show>
          <Button size="small" variant="ghost" onClick={() => props.failure.setLogOpen(true)}>
            {t("quorvel.compile.fullLog")}
          </Button>
        </div>
      </Show>
    </>
  )
}
