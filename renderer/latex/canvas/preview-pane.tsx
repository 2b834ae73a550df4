/*
 * Shows the PDF view, and over it either a compile failure or an empty state with a compile
 * button. Notices about the visible PDF stand above the pages and come from the job behind that
 * PDF, while the failure comes from the current job. Both kinds of message lead back to the source
 * through the jumps of the shared canvas, and the box of a forward jump reaches the PDF view as
 * its target. The canvas object is read once and stays the same for the life of the pane; what
 * changes are the signals and the store inside it.
 */
import { createMemo, createSignal, For, Match, Show, Switch, untrack } from "solid-js"
import { listUndefinedReferences, missingChapters, missingCharacters } from "#common/latex/log.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { Canvas } from "#renderer/latex/canvas/canvas-controller.ts"
import { LatexCompileFailure } from "#renderer/latex/failure/compile-failure.tsx"
import { LatexPdfErrors } from "#renderer/latex/failure/pdf-errors.tsx"
import { LatexPdfView } from "#renderer/latex/pdf/pdf-view.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The compiled PDF, or the reason why there is none. */
export function PreviewPane(props: { canvas: Canvas; active: boolean; revision: number | undefined }) {
  const { t } = useLanguage()
  // Read without tracking, because the parts taken from it below are bound once and would not
  // follow a different canvas.
  const canvas = untrack(() => props.canvas)
  const { controller, jumps } = canvas
  const { state, compilation } = controller
  // Stays a function, so the `inert` layer and the failure message both follow the job and switch
  // together.
  const hasFailed = () => Boolean(compilation.job().failure)

  // The failure is matched first, so it also wins when there is no PDF. Without a failure, a
  // project with no PDF shows the loading status until `isPdfKnown` is set, and only then the
  // message and the compile button. This way nobody is told that a PDF is missing while that is
  // still unknown.
  return (
    <div data-slot="preview-pane">
      <div data-slot="pdf-notices">
        <Show when={canvas.showsPdf()}>
          <PdfNotices canvas={canvas} active={props.active} />
        </Show>
      </div>
      {/* The PDF stays in the layout below a failure, so the next one appears at the same position and zoom. */}
      <Show when={state.projectID}>
        <div data-slot="pdf-layer" hidden={!state.pdf} inert={hasFailed()}>
          <LatexPdfView
            url={state.pdf}
            job={state.pdfJob || undefined}
            page={state.pdfPage}
            revision={props.revision}
            target={jumps.box()}
            onReverseSearch={jumps.showInSource}
            registerZoom={canvas.setPdfZoom}
          />
        </div>
      </Show>
      <Switch>
        <Match when={hasFailed()}>
          <LatexCompileFailure
            job={compilation.job()}
            files={state.files}
            active={props.active}
            retryLog={compilation.retryLog}
            onLocate={jumps.showLine}
            locateDisabled={!canvas.canLocate()}
            onFix={canvas.requestFix}
            fixDisabled={!canvas.canRequestFix()}
          />
        </Match>
        <Match when={state.project && !state.pdf}>
          <div data-slot="pane-empty">
            <Show when={state.isPdfKnown} fallback={<DelayedLoadingStatus>{t("common.loading")}</DelayedLoadingStatus>}>
              <Icon name="file-text" size="large" />
              {t("quorvel.latex.noPdf")}
              <Button
                size="small"
                variant="outline"
                disabled={!controller.writable() || state.loading || state.saving || state.job !== ""}
                onClick={() => void controller.compile()}
              >
                {t(state.job ? "quorvel.latex.compiling" : "quorvel.latex.compile")}
              </Button>
            </Show>
          </div>
        </Match>
      </Switch>
    </div>
  )
}

/** Stands for the references that aren't listed. */
const MORE = "…"

/** What is wrong with the shown PDF. It stands above the pages and not above the text, which moves while the user types. */
function PdfNotices(props: { canvas: Canvas; active: boolean }) {
  const { t, intl } = useLanguage()
  const canvas = untrack(() => props.canvas)
  const { state, compilation } = canvas.controller
  // This is the job of the PDF on display. The current job is read separately below, where a
  // running one disables the fix button.
  const { pdfJob } = compilation
  // An empty list becomes an empty string, which lets the caller drop the whole message. In
  // English, two names a.tex and b.tex become "a.tex and b.tex".
  const listOf = (names: readonly string[]) => new Intl.ListFormat(intl()).format(names)
  /** What TeX reports only in the log. */
  const faults = createMemo(() => {
    const { log } = pdfJob()
    const files = listOf(missingChapters(log))
    const characters = missingCharacters(log)
    // Faults without names are falsy here and are filtered out, so the remaining entries can be
    // shown and joined as they are.
    return [
      files && t("quorvel.latex.missingFromPdf", { files }),
      characters && t("quorvel.latex.missingFromFont", { characters })
    ].filter(Boolean)
  })
  // May end with the `MORE` sign, which stands for no single key and is therefore shown as plain
  // text and not as a button.
  const references = createMemo(() => listUndefinedReferences(pdfJob().log))
  // The complete text for the tooltip and the screen reader, with one message per line. With one
  // fault and the keys `a` and `b`, it has two lines, and the second names "a b". It is empty when
  // nothing is wrong, and then the whole strip is left out.
  const summary = () => {
    const keys = references().join(" ")
    return [...faults(), ...(keys ? [t("quorvel.latex.undefinedReferences", { keys })] : [])].join("\n")
  }
  // Toggled by the button that covers the line, and reported through `aria-expanded`.
  const [isWhole, setWhole] = createSignal(false)

  // The visible line repeats the content of `summary` in parts, because each key needs a button of
  // its own. The message is therefore translated with empty `keys`, and the buttons follow it. A
  // click searches the log of the same job that supplied the key, so key and log belong together.
  return (
    <>
      <LatexPdfErrors
        job={pdfJob()}
        files={state.files}
        active={props.active}
        retryLog={compilation.retryLog}
        onLocate={canvas.jumps.showLine}
        locateDisabled={!canvas.canLocate()}
        onFix={canvas.requestFix}
        fixDisabled={!canvas.canRequestFix() || compilation.job().id !== ""}
      />
      <Show when={summary()}>
        <div data-slot="pdf-faults">
          {/* It covers the whole line, except for the references. */}
          <button
            type="button"
            title={summary()}
            aria-label={summary()}
            aria-expanded={isWhole()}
            onClick={() => setWhole(!isWhole())}
          >
            <Icon name="info" />
          </button>
          <span>
            <For each={faults()}>{(fault) => <span>{fault}</span>}</For>
            <Show when={references().length > 0}>
              <span>
                {t("quorvel.latex.undefinedReferences", { keys: "" })}
                <For each={references()}>
                  {(key) => (
                    <Show when={key !== MORE} fallback={key}>
                      <button
                        type="button"
                        disabled={!canvas.canLocate()}
                        onClick={() => void canvas.jumps.showReference(key, pdfJob().log)}
                      >
                        {key}
                      </button>
                    </Show>
                  )}
                </For>
              </span>
            </Show>
          </span>
        </div>
      </Show>
    </>
  )
}
