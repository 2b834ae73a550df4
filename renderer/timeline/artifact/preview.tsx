/*
 * Draws the preview of an artifact, inside a card or fullscreen. ArtifactPreview waits until
 * loading ends, then hands the content to the component that `previews` holds for the artifact's
 * kind. Whatever has no usable content ends in one shared notice, which can offer to open the file
 * in another application. Consent to run scripts, refreshes and allowed sites belong to the
 * artifact object, so the components read them through its methods and keep almost no state
 * themselves.
 */
import { createMemo, createSignal, Match, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { FileContent } from "#common/records/file.ts"
import { divideLongText } from "#renderer/content/markdown/screen/long-text.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { Artifact } from "#renderer/timeline/artifact/artifact.ts"
import { isOfficeFile } from "#renderer/timeline/artifact/kind.ts"
import { normalizeImageSrc, textOfContent } from "#renderer/timeline/artifact/read-content.ts"
import { InlineFrame, SandboxFrame } from "#renderer/timeline/artifact/sandbox-frame.tsx"
import { wrapHtmlWithViewport, wrapSvgInHtml } from "#renderer/timeline/artifact/sandbox-page.ts"
import { MessageActionButton } from "#renderer/timeline/part/action.tsx"
import "./preview.css"

interface PreviewProps {
  artifact: Artifact
  /**
   * Lifts the limits on height and text length, and runs a page in a plain SandboxFrame instead of
   * one that depends on the viewport.
   */
  fullscreen?: boolean
}

type ContentProps = PreviewProps & { content: FileContent }

/** The layout of longer texts would block the page. */
const MAX_INLINE_TEXT_LENGTH = 20_000

/**
 * Loading is matched first, so content that is already there stays hidden during another load. An
 * artifact without a kind is shown as a document.
 */
export function ArtifactPreview(props: PreviewProps) {
  const { t } = useLanguage()
  // The notice box appears at once, but its text waits for this signal, so a quick load doesn't
  // flash a message.
  const isSlow = createDelayedPending(() => props.artifact.loading())
  return (
    <Switch fallback={<Unavailable {...props} />}>
      <Match when={props.artifact.loading()}>
        <div data-slot="artifact-notice">
          <Show when={isSlow()}>
            <LoadingStatus>{t("common.loading")}</LoadingStatus>
          </Show>
        </div>
      </Match>
      <Match when={props.artifact.available() && props.artifact.content()}>
        {(content) => (
          <Dynamic component={previews[props.artifact.kind() ?? "document"]} {...props} content={content()} />
        )}
      </Match>
    </Switch>
  )
}

/** The buttons that the card and the fullscreen view have in common. */
export function PreviewActions(props: PreviewProps & { previewing: boolean }) {
  const { t } = useLanguage()
  return (
    <>
      <Show when={props.artifact.kind() === "presentation" && props.artifact.source.onOpenInApp}>
        <MessageActionButton
          icon="square-arrow-top-right"
          label={t("ui.artifact.openInApp")}
          onClick={() => openInApp(props.artifact)}
        />
      </Show>
      <Show when={props.previewing && props.artifact.canRefresh()}>
        <MessageActionButton icon="reload" label={t("ui.artifact.refresh")} onClick={() => props.artifact.refresh()} />
      </Show>
    </>
  )
}

/**
 * An svg is a page, not a picture: it is wrapped in HTML and runs in a frame, after the same
 * consent as html.
 */
const previews = { html: Page, svg: Page, image: Picture, presentation: Document, document: Document }

/**
 * The keyed value is the number of refreshes plus one: 1 at first, 2 after one refresh. The change
 * rebuilds the frame even if the HTML is the same, and the added one keeps the first run from
 * counting as false.
 */
function Page(props: ContentProps) {
  // An html file that is empty or can't be decoded gives an empty string here, which leads to the
  // notice below.
  const html = createMemo(() =>
    (props.artifact.kind() === "svg" ? wrapSvgInHtml : wrapHtmlWithViewport)(textOfContent(props.content))
  )
  return (
    <Show when={html() && (props.artifact.view().refreshes ?? 0) + 1} fallback={<Unavailable {...props} />} keyed>
      {(_run) => (
        <Show when={props.artifact.mayRun()} fallback={<ScriptConsent {...props} />}>
          <Dynamic
            component={props.fullscreen ? SandboxFrame : InlineFrame}
            title={getFilename(props.artifact.source.filePath)}
            html={html()}
            sites={props.artifact.sites()}
            onAllowSites={(sites) => props.artifact.allowSites(sites)}
          />
        </Show>
      )}
    </Show>
  )
}

/**
 * Takes the place of the frame until `mayRun()` is true, so no script of the page has run before.
 */
function ScriptConsent(props: PreviewProps) {
  const { t } = useLanguage()
  return (
    <div data-slot="artifact-notice">
      {t("ui.artifact.waiting")}
      <Button size="compact" icon="eye" onClick={() => props.artifact.run()}>
        {t("ui.artifact.show")}
      </Button>
    </div>
  )
}

function Picture(props: ContentProps) {
  const source = createMemo(() => normalizeImageSrc(props.content, props.artifact.source.filePath))
  // Holds the source that failed instead of a flag, so that a changed source is tried again.
  const [failed, setFailed] = createSignal<string>()
  return (
    <Show when={source() !== failed() && source()} fallback={<Unavailable {...props} />}>
      <img
        data-paper
        data-slot="artifact-image"
        src={source()}
        alt={getFilename(props.artifact.source.filePath)}
        onError={() => setFailed(source())}
      />
    </Show>
  )
}

/**
 * PlainText serves twice: as the fallback without a `filePresentation`, and as the child handed to
 * the one there is.
 */
function Document(props: ContentProps) {
  return (
    <Show when={props.artifact.source.filePresentation} fallback={<PlainText {...props} />} keyed>
      {(Presentation) => (
        <div
          data-slot="artifact-host"
          style={{ "max-height": props.fullscreen ? undefined : estimateHeight(props.content) }}
        >
          <Presentation nameless previewOnly path={props.artifact.source.filePath} content={props.content}>
            <PlainText {...props} />
          </Presentation>
        </div>
      )}
    </Show>
  )
}

/**
 * Estimates the height of a short text from its lines, because a sandboxed frame can't be measured. Undefined for the
 * full height.
 */
function estimateHeight({ type, content, encoding }: FileContent) {
  // Images make the height unpredictable, so Markdown or HTML images rule out an estimate, as do
  // encoded content and more than 1000 characters.
  if (type !== "text" || encoding || content.length > 1000 || /!\[|<img/.test(content)) return undefined
  // Counts 40 characters as a line. The dot stops at line breaks, so 90 characters and a short
  // second line give 3 + 1 = 4 lines, or 240px. Empty lines add nothing.
  const lines = content.match(/.{1,40}/g)?.length ?? 0
  return `${48 + 48 * lines}px`
}

function PlainText(props: ContentProps) {
  const { t } = useLanguage()
  // Exactly 20,000 characters are still shown whole. A cut can split a surrogate pair, and
  // `toWellFormed` then replaces the half that is left.
  const isTruncated = () => !props.fullscreen && props.content.content.length > MAX_INLINE_TEXT_LENGTH
  return (
    <Show when={props.content.type === "text"} fallback={<Unavailable {...props} />}>
      <pre
        data-slot="artifact-text"
        data-scrollable=""
        role="region"
        tabIndex={0}
        aria-label={t("ui.artifact.preview")}
      >
        {divideLongText(
          isTruncated() ? props.content.content.slice(0, MAX_INLINE_TEXT_LENGTH).toWellFormed() : props.content.content
        )}
        <Show when={isTruncated()}>
          <span data-slot="artifact-notice">{t("ui.artifact.cut")}</span>
        </Show>
      </pre>
    </Show>
  )
}

/**
 * The button needs both a handler and an office file, which excludes archives and source files.
 */
function Unavailable(props: PreviewProps) {
  const { t } = useLanguage()
  return (
    <div data-slot="artifact-notice">
      {t("ui.artifact.unavailable")}
      <Show when={props.artifact.source.onOpenInApp && isOfficeFile(props.artifact.source.filePath)}>
        <Button size="compact" onClick={() => openInApp(props.artifact)}>
          {t("ui.artifact.openInApp")}
        </Button>
      </Show>
    </div>
  )
}

const openInApp = ({ source }: Artifact) => source.onOpenInApp?.(source.filePath)
