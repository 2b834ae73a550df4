import { Dialog } from "@kobalte/core/dialog"
import { createSignal, onCleanup, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { leaveToOverlay } from "#renderer/kit/dialog/overlay.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { flag } from "#renderer/kit/part.ts"
import { failed } from "#renderer/platform/failed.ts"
import { shrinkPicture } from "#renderer/review/artifact/worker/jobs.ts"
import type { ImagePart } from "../state/parts.ts"
import { MAX_PAINTED_PIXELS } from "./thumbnail.tsx"
import "./preview.css"

export function useImagePreview() {
  const dialog = useDialog()
  return ({ blob: { url }, filename }: ImagePart) => {
    if (url) void dialog.show(() => <ImagePreview src={url} alt={filename} />)
  }
}

/** One picture over the whole window. Show it through the dialog stack. */
export function ImagePreview(props: { src: string; alt?: string | undefined }) {
  const { t } = useI18n()
  const name = () => props.alt || t("ui.imagePreview.alt")
  return (
    <Dialog.Content
      data-component="image-preview"
      data-slot="image-preview-content"
      onPointerDownOutside={leaveToOverlay}
    >
      <div data-slot="image-preview-header">
        <Dialog.Title data-slot="image-preview-title">{name()}</Dialog.Title>
        <Dialog.CloseButton
          as={IconButton}
          data-slot="image-preview-close"
          icon="close"
          variant="ghost"
          aria-label={t("ui.common.close")}
        />
      </div>
      <div data-slot="image-preview-body">
        <Picture src={props.src} alt={name()} />
      </div>
    </Dialog.Content>
  )
}

/** A very large picture is painted as a copy of the window's size. Whoever saves or copies it still gets all of it. */
function Picture(props: { src: string; alt: string }) {
  const { t } = useI18n()
  const [copy, setCopy] = createSignal<string | null>()
  const [isWaiting, setWaiting] = createSignal(true)
  const isSlow = createDelayedPending(isWaiting)
  const closed = new AbortController()
  onCleanup(() => closed.abort())

  async function loaded({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) {
    if (width * height > MAX_PAINTED_PIXELS) {
      const scale = Math.min(1, (Math.max(innerWidth, innerHeight) * devicePixelRatio) / Math.max(width, height))
      const making = shrinkPicture({ url: props.src, width, height, scale }, closed.signal)
      setCopy(await making.catch((error) => (closed.signal.aborted ? null : failed("shrink a picture")(error))))
    }
    setWaiting(false)
  }

  return (
    <>
      <img
        data-paper
        data-waiting={flag(isWaiting())}
        data-copy={flag(copy())}
        style={{ "background-image": copy() ? `url(${copy()})` : undefined }}
        src={props.src}
        alt={props.alt}
        onLoad={(event) => void loaded(event.currentTarget)}
        onError={() => setWaiting(false)}
      />
      <Show when={isSlow()}>
        <LoadingStatusV2>{t("common.loading")}</LoadingStatusV2>
      </Show>
    </>
  )
}
