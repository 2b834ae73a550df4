// Replaces the PDF after a failed compile: shows the error, its location, and possible actions.

import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Card, CardDescription, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import {
  type CompileFailure,
  createCompileFailure,
  type LatexCompileFailureProps
} from "#renderer/latex/failure/compile-failure-controller.ts"
import { hasTeXError } from "#renderer/latex/failure/diagnosis.ts"
import { LatexFinding } from "#renderer/latex/failure/finding.tsx"
import { LatexCompileLogDialog, LogStatus } from "#renderer/latex/failure/log-dialog.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./compile-failure.css"

/**
 * Suffixes of translation keys for each kind of failure. A full disk shares its title with a
 * failed submission, and the two differ in their reason text.
 */
const TITLES = {
  "": "title",
  compile: "title",
  status: "unconfirmedTitle",
  submit: "submitTitle",
  "disk-full": "submitTitle"
} as const
/** A failed compile needs no reason here: its log says more. */
const REASONS = {
  "": undefined,
  compile: undefined,
  status: "status",
  submit: "submit",
  "disk-full": "diskFull"
} as const
/**
 * A failed request keeps the label of a fresh one because the button can be pressed again in both
 * states. The failure itself is told by a separate alert in the footer.
 */
export const REPAIR_LABELS = { ready: "aiFix", failed: "aiFix", sending: "fixSending", sent: "fixSent" } as const

/**
 * The controller derives the summary, places and findings from the job, and each part is left out
 * when it has nothing to show. The text about an unknown cause needs a loaded log with a TeX error
 * and no finding, so it stays away while the log is loading or when the service stopped the
 * compile itself.
 */
export function LatexCompileFailure(props: LatexCompileFailureProps) {
  const { t } = useLanguage()
  // Takes the props object whole: destructuring it here would read the values once and cut the
  // controller off from later changes of the job.
  const failure = createCompileFailure(props)
  // A function, so that the title follows the job. For "status" it yields
  // quorvel.compile.unconfirmedTitle, which serves as both the label of the section and the text
  // of the alert.
  const title = () => t(`quorvel.compile.${TITLES[props.job.failure]}`)
  const isCompileFailure = () => props.job.failure === "compile"
  // The service's message about an unconfirmed job is more precise than our text that it may still be running.
  const reason = () => (props.job.failure === "status" && props.job.message ? undefined : REASONS[props.job.failure])

  // Without a job ID there is no log status and no footer, and so no button that opens the log or
  // asks for a repair. The dialog stays outside these conditions and follows the controller's open
  // state, which the controller clears when the tab is hidden or the job changes.
  return (
    <section data-component="latex-compile-failure" aria-label={title()}>
      <div data-slot="report">
        <Card variant={props.job.failure === "status" ? "warning" : "error"}>
          <CardTitle role="alert">
            <Icon name="circle-alert" />
            {title()}
          </CardTitle>
          <Show when={reason()}>
            {(reason) => <CardDescription>{t(`quorvel.compile.${reason()}`)}</CardDescription>}
          </Show>
          <Show when={failure.summary()}>
            <div data-slot="summary" role="group" aria-label={t("quorvel.compile.summary")}>
              {failure.summary()}
            </div>
          </Show>
        </Card>

        <Show when={failure.places().length > 0}>
          <Locations failure={failure} disabled={props.locateDisabled} />
        </Show>

        <Show when={failure.findings().length > 0}>
          <div data-slot="findings">
            <h3>{t("quorvel.compile.reason")}</h3>
            <For each={failure.findings()}>{(finding) => <LatexFinding finding={finding} />}</For>
          </div>
        </Show>
        <Show when={failure.findings().length === 0 && props.job.logState === "ready" && hasTeXError(props.job.log)}>
          <p>{t("quorvel.compile.unknown")}</p>
        </Show>
        <Show when={props.job.lastID}>
          <LogStatus state={props.job.logState} onRetry={props.retryLog} />
        </Show>
      </div>

      <Show when={props.job.lastID}>
        <footer>
          <Button size="small" variant="ghost" onClick={() => failure.setLogOpen(true)}>
            {t("quorvel.compile.fullLog")}
          </Button>
          <Show when={isCompileFailure()}>
            <Button
              size="small"
              variant="outline-accent"
              disabled={!failure.canRepair()}
              onClick={failure.requestRepair}
            >
              {t(`quorvel.compile.${REPAIR_LABELS[failure.repairState()]}`)}
            </Button>
          </Show>
          <Show when={failure.repairState() === "failed"}>
            <p role="alert">{t("quorvel.compile.fixFailed")}</p>
          </Show>
        </footer>
      </Show>

      <LatexCompileLogDialog
        open={failure.isLogOpen()}
        onOpenChange={failure.setLogOpen}
        log={props.job.log}
        state={props.job.logState}
        onRetry={props.retryLog}
      />
    </section>
  )
}

/**
 * Rendered only while there is at least one place, so the modulo in locate never divides by zero
 * here. The locate button passes 0, which keeps the index and reports the current place again.
 */
function Locations(props: { failure: CompileFailure; disabled: boolean }) {
  const { t } = useLanguage()
  const count = () => props.failure.places().length
  // A single place needs no stepper, as (0 + 1 + 1) % 1 leads back to index 0. The keyed Show
  // hands over the place itself instead of an accessor, so it can be destructured, and the
  // position is rendered anew when another place is selected.
  return (
    <nav aria-label={t("quorvel.compile.locate")}>
      <Button size="compact" icon="locate" disabled={props.disabled} onClick={() => props.failure.locate(0)}>
        {t("quorvel.compile.locate")}
      </Button>
      <Show when={count() > 1}>
        <ErrorStepper failure={props.failure} disabled={props.disabled} />
      </Show>
      <Show when={props.failure.places()[props.failure.index()]} keyed>
        {({ file, line }) => <span data-slot="position">{t("quorvel.compile.position", { file, line })}</span>}
      </Show>
    </nav>
  )
}

/**
 * Keeps no position of its own: the index lives in the controller, so the counter and the position
 * text beside it move together. Stepping to a place without a file changes the counter but doesn't
 * call onLocate.
 */
export function ErrorStepper(props: { failure: CompileFailure; disabled: boolean }) {
  const { t } = useLanguage()
  // The index starts at 0 and the counter at 1, so stepping back from 1/3 shows 3/3. The live
  // region lets a screen reader announce the new count while the focus stays on the button.
  return (
    <div data-component="latex-error-stepper">
      <ToolButton
        icon="chevron-left"
        label={t("quorvel.compile.previous")}
        disabled={props.disabled}
        onClick={() => props.failure.locate(-1)}
      />
      <span aria-live="polite">
        {props.failure.index() + 1}/{props.failure.places().length}
      </span>
      <ToolButton
        icon="chevron-right"
        label={t("quorvel.compile.next")}
        disabled={props.disabled}
        onClick={() => props.failure.locate(1)}
      />
    </div>
  )
}
