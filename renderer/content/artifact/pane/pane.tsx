import "./pane.css"
import { createMemo, createSignal, ErrorBoundary, on, Show } from "solid-js"
import { describeEncodingDoubt } from "#renderer/content/artifact/encoding-doubt.ts"
import type { ArtifactKind } from "#renderer/content/artifact/kind.ts"
import { canReuseView, PreviewArea } from "#renderer/content/artifact/pane/area.tsx"
import {
  type ArtifactPaneController,
  type ArtifactViewProps,
  createArtifactPane
} from "#renderer/content/artifact/pane/artifact-pane-controller.ts"
import type { Preview } from "#renderer/content/artifact/prepare.ts"
import { ZoomStepper } from "#renderer/content/artifact/zoom.tsx"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { Stepper } from "#renderer/kit/control/stepper.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const EXPLAINED_FAILURES = ["size", "legacy", "password"] as const

const HINTS: Partial<Record<ArtifactKind, "archive" | "document" | "media">> = {
  archive: "archive",
  document: "document",
  audio: "media",
  video: "media"
}

export default function ArtifactPane(props: ArtifactViewProps) {
  const language = useLanguage()
  const { t } = language
  const pane = createArtifactPane(props)
  const shown = createMemo(
    on(pane.preview, (preview, earlier) => preview && { preview, renewed: Boolean(earlier) }),
    undefined,
    { equals: (last, next) => last !== undefined && canReuseView(last.preview, next?.preview) }
  )
  // A frame with many large pictures needs seconds to load after its markup is ready.
  const [loadedFrame, setLoadedFrame] = createSignal<Preview>()
  const isBusy = () => pane.state.busy || (pane.preview()?.type === "frame" && pane.preview() !== loadedFrame())
  const isWaiting = createDelayedPending(isBusy)
  const hasSource = () => props.content?.type === "text" && "children" in props && !props.previewOnly
  const hint = createMemo(() => {
    const preview = pane.preview()
    const name = preview?.type === "frame" && preview.textOnly ? ("textOnly" as const) : HINTS[pane.kind() ?? "text"]
    if (name) return t(`quorvel.artifact.${name}Hint`)
    return props.content && describeEncodingDoubt(language, props.path, props.content)
  })

  function renderFailure(error: unknown) {
    console.error("Could not draw a preview", error)
    return <Failure code="preview" />
  }

  return (
    <section data-component="artifact-pane" aria-label={t("quorvel.artifact.title")} aria-busy={isBusy()}>
      <PaneHeader pane={pane} path={props.nameless ? undefined : props.path} hasSource={hasSource()} />
      <Show when={!(pane.state.source && hasSource())} fallback={<div data-slot="source">{props.children}</div>}>
        <Show when={!pane.state.error && hint()}>{(text) => <p data-slot="hint">{text()}</p>}</Show>
        <Show when={isWaiting()}>
          <LoadingStatus>{t("quorvel.artifact.loading")}</LoadingStatus>
        </Show>
        <Show when={!pane.state.error} fallback={<Failure code={pane.state.error} />}>
          <Show when={shown()} keyed>
            {({ preview, renewed }) => (
              <ErrorBoundary fallback={renderFailure}>
                <PreviewArea
                  preview={pane.preview() ?? preview}
                  renewed={renewed}
                  path={props.path}
                  scale={pane.state.zoom / 100}
                  onFrameLoad={() => setLoadedFrame(preview)}
                  onError={() => pane.fail("preview")}
                />
              </ErrorBoundary>
            )}
          </Show>
        </Show>
      </Show>
    </section>
  )
}

function Failure(props: { code: string }) {
  const { t } = useLanguage()
  return (
    <Card variant="error" role="alert">
      <CardTitle>
        <Icon name="circle-alert" />
        {t(`quorvel.artifact.${EXPLAINED_FAILURES.find((code) => code === props.code) ?? "error"}`)}
      </CardTitle>
    </Card>
  )
}

const ZOOMABLE = new Set<ArtifactKind | undefined>(["image", "tiff", "word", "presentation", "spreadsheet", "pdf"])

function PaneHeader(props: { pane: ArtifactPaneController; path: string | undefined; hasSource: boolean }) {
  const { t } = useLanguage()
  const state = () => props.pane.state
  const canZoom = () => !state().source && !state().error && ZOOMABLE.has(props.pane.kind())
  const hasPages = () => !state().source && state().pages > 1
  return (
    <Show when={props.path || props.hasSource || canZoom() || hasPages()}>
      <header>
        <Show when={props.path}>
          <span data-slot="name" title={props.path}>
            {getFilename(props.path)}
          </span>
        </Show>
        <Show when={hasPages()}>
          <Stepper
            value={`${state().page + 1} / ${state().pages}`}
            lower={{
              icon: "chevron-left",
              label: t("quorvel.artifact.previous"),
              disabled: state().busy || state().page === 0
            }}
            raise={{
              icon: "chevron-right",
              label: t("quorvel.artifact.next"),
              disabled: state().busy || state().page >= state().pages - 1
            }}
            onStep={props.pane.turnPage}
          />
        </Show>
        <Show when={canZoom()}>
          <ZoomStepper percent={state().zoom} disabled={state().busy} onChange={props.pane.setZoom} />
        </Show>
        <Show when={props.hasSource}>
          <SegmentedControl
            value={state().source ? "source" : "preview"}
            onChange={(mode) => props.pane.showSource(mode === "source")}
          >
            <SegmentedControlItem value="preview">{t("quorvel.artifact.preview")}</SegmentedControlItem>
            <SegmentedControlItem value="source">{t("quorvel.artifact.source")}</SegmentedControlItem>
          </SegmentedControl>
        </Show>
      </header>
    </Show>
  )
}
