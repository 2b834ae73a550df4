/*
 * Chooses what fills the source half: a proposed file under review, a binary asset, a hint to
 * choose a file, or else the editor with the open text. The editor gets its text, locks, jumps and
 * review actions from the shared canvas and reports input back to it. It also registers its
 * commands there, which is how code outside this pane reaches the editor. An asset is either shown
 * by its URL or read into memory once for a preview, and a failure of either way ends in the same
 * message.
 */
import { createMemo, createSignal, Match, onMount, Show, Switch, untrack } from "solid-js"
import type { ArtifactContent } from "#renderer/content/artifact/artifact-content.ts"
import { ArtifactView } from "#renderer/content/artifact/artifact-view.tsx"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { Picture } from "#renderer/content/artifact/picture.tsx"
import { createDelayedPending, DelayedLoadingStatus, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { Canvas } from "#renderer/latex/canvas/canvas-controller.ts"
import { hasCompileErrors } from "#renderer/latex/compile/job.ts"
import { LatexEditor } from "#renderer/latex/editor/host.tsx"
import { latexCompileLocations } from "#renderer/latex/failure/diagnosis.ts"
import { isTextName } from "#renderer/latex/source/actions/extension.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The editor with the open file, a file proposed by the agent, or the preview of a binary file. */
export function SourcePane(props: { canvas: Canvas; active: boolean }) {
  const { t } = useLanguage()
  const canvas = untrack(() => props.canvas)
  const { controller, review } = canvas
  const { state, setState } = controller

  // Limited to version 0, so loading a file that already has a version doesn't put the message
  // over its text.
  const isSlow = createDelayedPending(() => state.loading && state.version === 0)

  // Narrowed to the open file, and recomputed when the job, the files or the path change. If all
  // errors are in other files, the result is an empty list, whereas `undefined` means that the job
  // has no compile errors.
  const compileErrors = createMemo(() => {
    const job = controller.compilation.job()
    if (!hasCompileErrors(job)) return undefined
    return latexCompileLocations(job.errors, state.files).filter(({ file }) => file === state.path)
  })

  /** Only texts in old encodings have one. */
  const encoding = () => {
    const file = state.files.find(({ path }) => path === state.path)
    // A type such as "text/plain; charset=gbk" gives "gbk". A missing file, a missing type or one
    // without a charset gives `undefined`.
    return /; charset=(.+)$/.exec(file?.mimeType ?? "")?.[1]
  }

  // Used as the fallback of the switch below, so the editor exists only while no other content
  // matches. Saving also compiles, unless a job is already running; then the text is only saved.
  // Quoting is offered only while the tab is active and shows the open text.
  const OpenText = () => (
    <LatexEditor
      path={state.path}
      fileKey={canvas.fileKey()}
      label={state.path || t("quorvel.latex.source")}
      encoding={encoding()}
      value={state.content}
      shared={controller.sharedText()}
      awaitsShared={controller.awaitsSharing()}
      disabled={!canvas.canEdit()}
      jump={canvas.jumps.sourceJump()}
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

  // The order matters: a proposal under review hides an open asset as well as the text. `keyed`
  // builds the content anew for each new value, which `AssetView` relies on, because it reads its
  // file only when mounted. The prefix "pending:" keeps the path of a proposal apart from that of
  // the real file.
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
          <LoadingStatus>{t("quorvel.latex.opening")}</LoadingStatus>
        </div>
      </Show>
    </div>
  )
}

/** Shows a project file that the editor can't open, such as a figure. */
interface AssetProps {
  path: string
  url: string
  /** Whether the browser can show the file by its URL. */
  isImage: boolean
  /**
   * Resolves to `undefined` if the file could not be read, which leads to the message that there
   * is no preview.
   */
  read: () => Promise<Uint8Array<ArrayBuffer> | undefined>
}

/** Reads the file once, when it is opened. */
function AssetView(props: AssetProps) {
  const { t } = useLanguage()
  // Set when the file has no known kind, could not be read, or the picture failed to load.
  const [hasFailed, setFailed] = createSignal(false)
  // Stays `undefined` while the file is being read, and the loading status shows in the meantime.
  const [content, setContent] = createSignal<ArtifactContent>()

  onMount(async () => {
    // A picture gets the URL and `read` directly, so nothing is loaded here.
    if (props.isImage) return
    // The kind is checked first, so a file that can't be previewed is not read at all.
    const bytes = artifactKind(props.path) && (await props.read())
    // An empty file still yields an array, which is truthy, so it counts as read and not as
    // failed.
    if (bytes) setContent({ type: "binary", encoding: "base64", content: bytes.toBase64() })
    else setFailed(true)
  })

  // The failure is matched before the picture, so a broken image gives way to the message. A file
  // whose name says text but that ended up here gets the caption about its encoding instead of the
  // read-only one.
  return (
    <figure data-slot="asset">
      <figcaption>
        {t(isTextName(props.path) ? "quorvel.latex.otherEncoding" : "quorvel.latex.assetReadonly")}
      </figcaption>
      <Switch fallback={<DelayedLoadingStatus>{t("quorvel.latex.opening")}</DelayedLoadingStatus>}>
        <Match when={hasFailed()}>
          <div data-slot="pane-empty">
            <Icon name="file" size="large" />
            {t("quorvel.latex.assetNoPreview")}
          </div>
        </Match>
        <Match when={props.isImage}>
          <Picture src={props.url} alt={props.path} read={props.read} onError={() => setFailed(true)} />
        </Match>
        <Match when={content()}>
          <div data-slot="asset-preview">
            <ArtifactView nameless path={props.path} content={content()} />
          </div>
        </Match>
      </Switch>
    </figure>
  )
}
