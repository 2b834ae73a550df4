/*
 * Shows one file as a header above either its source or its preview, with a hint, a loading status
 * or a failure card as needed. The controller prepares the preview and holds page, zoom, error and
 * mode. A new preview either goes into the area already on screen or has a fresh one built for it.
 * Errors that the area reports go back to the controller, while those thrown in drawing are caught
 * here.
 */
import { createMemo, createSignal, ErrorBoundary, on, Show } from "solid-js"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import type { ArtifactKind } from "#renderer/review/artifact/kind.ts"
import { canTakeOver, PreviewArea } from "#renderer/review/artifact/pane/area.tsx"
import { type ArtifactViewProps, createArtifactPane } from "#renderer/review/artifact/pane/artifact-pane-controller.ts"
import { PaneHeader } from "#renderer/review/artifact/pane/header.tsx"
import type { Preview } from "#renderer/review/artifact/prepare.ts"
import "./pane.css"

/**
 * The codes with a text of their own; any other code gets the general error text.
 */
const EXPLAINED_FAILURES = ["size", "legacy", "password"] as const

const HINTS: Partial<Record<ArtifactKind, "archive" | "document" | "media">> = {
  archive: "archive",
  document: "document",
  audio: "media",
  video: "media"
}

export default function ArtifactPane(props: ArtifactViewProps) {
  const { t } = useI18n()
  const pane = createArtifactPane(props)
  // While canTakeOver accepts the next preview, the memo keeps its old value, so the keyed Show
  // below doesn't rebuild the area, and the new preview arrives through pane.preview() instead.
  // Otherwise the area is built anew, with renewed true if another preview came directly before.
  const shown = createMemo(
    on(pane.preview, (preview, earlier) => preview && { preview, renewed: Boolean(earlier) }),
    undefined,
    { equals: (last, next) => last !== undefined && canTakeOver(last.preview, next?.preview) }
  )
  // A frame with many large pictures needs seconds more until it can be seen.
  const [loadedFrame, setLoadedFrame] = createSignal<Preview>()
  // Frames are compared by identity, so each new frame preview counts as busy until a load is
  // recorded for that very object.
  const isBusy = () => pane.state.busy || (pane.preview()?.type === "frame" && pane.preview() !== loadedFrame())
  const isWaiting = createDelayedPending(isBusy)
  // Asks with "in" because reading props.children would already create the source's elements.
  const hasSource = () => props.content?.type === "text" && "children" in props && !props.previewOnly
  function hint() {
    // A frame with text only takes precedence over the hint of its kind. An unknown kind is looked
    // up as "text", which has no entry, so no hint shows.
    const preview = pane.preview()
    return preview?.type === "frame" && preview.textOnly ? ("textOnly" as const) : HINTS[pane.kind() ?? "text"]
  }

  function crashed(error: unknown) {
    console.error("Could not draw a preview", error)
    return <Failure code="preview" />
  }

  return (
    <section data-component="artifact-pane" aria-label={t("quorvel.artifact.title")} aria-busy={isBusy()}>
      <PaneHeader pane={pane} path={props.nameless ? undefined : props.path} hasSource={hasSource()} />
      <Show when={!(pane.state.source && hasSource())} fallback={<div data-slot="source">{props.children}</div>}>
        <Show when={!pane.state.error && hint()}>
          {(name) => <p data-slot="hint">{t(`quorvel.artifact.${name()}Hint`)}</p>}
        </Show>
        <Show when={isWaiting()}>
          <LoadingStatusV2>{t("quorvel.artifact.loading")}</LoadingStatusV2>
        </Show>
        <Show when={!pane.state.error} fallback={<Failure code={pane.state.error} />}>
          <Show when={shown()} keyed>
            {({ preview, renewed }) => (
              <ErrorBoundary fallback={crashed}>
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
  const { t } = useI18n()
  return (
    <Card variant="error" role="alert">
      <CardTitle>
        <Icon name="circle-alert" />
        {t(`quorvel.artifact.${EXPLAINED_FAILURES.find((code) => code === props.code) ?? "error"}`)}
      </CardTitle>
    </Card>
  )
}
