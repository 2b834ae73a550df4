/*
 * Renders the running totals of an upload and, for each path that was not uploaded, a translated
 * reason, with one button to retry. The component holds no state of its own: it reads the transfer
 * state of the controller, so the panel appears once `total` is above zero and stays after
 * `uploading` turns false, which keeps the failures readable. Retrying is disabled while transfers
 * are busy or the project is not writable.
 */
import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./latex-upload-panel.css"

/**
 * The main file has a text of its own because the tree offers no delete button for it, so the
 * advice of `uploadExists` to delete the old file first would not work there.
 */
const REASONS = {
  exists: "quorvel.latex.uploadExists",
  "main-exists": "quorvel.latex.uploadMainExists",
  invalid: "quorvel.latex.uploadInvalid",
  failed: "quorvel.latex.uploadError"
} as const

/** Shows the progress of an upload, and its result until the next one starts. */
export function LatexUploadPanel(props: { transfers: LatexController["transfers"]; writable: boolean }) {
  const { t } = useLanguage()
  // A function instead of a value, so that each read in the markup stays tracked by Solid. With
  // `completed` at 3 and `total` at 5, the progress line changes to "3 / 5" without a new render
  // of the panel.
  const upload = () => props.transfers.state
  return (
    <Show when={upload().total > 0}>
      <section data-component="latex-upload" aria-label={t("quorvel.latex.uploadProgress")}>
        <p role="status">
          <span>{t("quorvel.latex.uploadSucceeded", { count: upload().succeeded })}</span>
          <Show when={upload().failed.length}>
            {(count) => <span data-failed>{t("quorvel.latex.uploadFailed", { count: count() })}</span>}
          </Show>
        </p>
        <Show when={upload().uploading}>
          <div data-slot="upload-progress">
            <progress aria-label={t("quorvel.latex.uploadProgress")} max={upload().total} value={upload().completed} />
            {upload().completed} / {upload().total}
          </div>
          <p data-slot="upload-path" title={upload().path}>
            {upload().path}
          </p>
        </Show>
        <Show when={upload().failed.length > 0}>
          <ul>
            <For each={upload().failed}>
              {(failure) => (
                <li>
                  <p data-slot="upload-path" title={failure.path}>
                    {failure.path}
                  </p>
                  {t(REASONS[failure.reason])}
                </li>
              )}
            </For>
          </ul>
          <Button
            size="compact"
            variant="outline"
            disabled={props.transfers.busy() || !props.writable}
            onClick={() => void props.transfers.retry()}
          >
            {t("quorvel.latex.uploadRetry")}
          </Button>
        </Show>
        <Show when={upload().notice}>
          <p role="alert">{upload().notice}</p>
        </Show>
      </section>
    </Show>
  )
}
