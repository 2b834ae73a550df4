import { createMemo, Match, Show, Switch, untrack } from "solid-js"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { AssetView } from "#renderer/latex/canvas/asset.tsx"
import type { Canvas } from "#renderer/latex/canvas/canvas-controller.ts"
import { LatexEditor } from "#renderer/latex/editor/host.tsx"
import { latexCompileLocations } from "#renderer/latex/failure/locations.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The editor on the open file; or a file that the agent proposes, or one that is no text. */
export function SourcePane(props: { canvas: Canvas; active: boolean }) {
  const { t } = useLanguage()
  const canvas = untrack(() => props.canvas)
  const { controller, review } = canvas
  const { state, setState } = controller

  // A text takes no keys before its first synchronisation, and the writer must know why.
  const awaitsSync = () => canvas.showsOpenText() && controller.writable() && !controller.editable()
  const isSlow = createDelayedPending(() => state.loading || awaitsSync())

  const compileErrors = createMemo(() => {
    const job = controller.compilation.job()
    if (job.failure !== "compile") return undefined
    return latexCompileLocations(job.errors, state.files).filter(({ file }) => file === state.path)
  })

  const OpenText = () => (
    <LatexEditor
      path={state.path}
      fileKey={canvas.fileKey()}
      label={state.path || t("quorvel.latex.source")}
      value={state.content}
      shared={controller.sharedText()}
      disabled={!canvas.canEdit()}
      jump={canvas.jumps.line()}
      compileErrors={compileErrors()}
      reviewActions={review.currentActions()}
      reviewFocusID={review.state.focusID}
      reviewReadonly={!review.writable()}
      reviewBusy={canvas.isProjectLocked()}
      onReview={(editID, decision) => void review.review({ editIDs: [editID] }, decision)}
      onInput={canvas.edit}
      onComposition={(composing) => setState({ composing })}
      onSave={() => void (state.job ? controller.save() : controller.compile())}
      onQuote={props.active && canvas.showsOpenText() ? canvas.quote : undefined}
      registerCommands={canvas.setEditor}
    />
  )

  return (
    <div data-slot="source-pane">
      <Switch fallback={<OpenText />}>
        <Match when={review.preview()} keyed>
          {(file) => <LatexEditor path={`pending:${file.id}`} label={file.path} value={file.newText} disabled />}
        </Match>
        <Match when={state.asset} keyed>
          {({ url, image }) => <AssetView path={state.path} url={url} isImage={image} read={controller.readAsset} />}
        </Match>
        <Match when={state.project && !state.path && !state.loading}>
          <div data-slot="pane-empty">
            <Icon name="file-text" size="large" />
            {t("quorvel.latex.chooseFile")}
          </div>
        </Match>
      </Switch>
      <Show when={isSlow()}>
        <div data-slot="opening">
          <LoadingStatusV2>{t("quorvel.latex.opening")}</LoadingStatusV2>
        </div>
      </Show>
    </div>
  )
}
