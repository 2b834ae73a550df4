/*
 * Opens an attached image in a dialog over the window. `useImagePreview` takes the dialog stack
 * from the context once and returns a function that accepts an image part, which callers can use
 * as a click handler. That function puts `ImagePreview` on the stack, and the stack provides the
 * surroundings that its `Dialog` parts need.
 */
import { Dialog } from "@kobalte/core/dialog"
import { Picture } from "#renderer/content/artifact/picture.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { leaveToOverlay } from "#renderer/kit/dialog/overlay.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { ImagePart } from "#renderer/prompt/state/parts.ts"
import "./preview.css"

/**
 * Call it while a component is being set up, because `useDialog` reads a context. The returned
 * function can be called later.
 */
export function useImagePreview() {
  const dialog = useDialog()
  return ({ blob: { url }, filename }: ImagePart) => {
    // A part whose blob has no URL opens nothing.
    if (url) void dialog.show(() => <ImagePreview src={url} alt={filename} />)
  }
}

/** Shows one image over the whole window. Open it through the dialog stack. */
export function ImagePreview(props: { src: string; alt?: string | undefined }) {
  const { t } = useLanguage()
  // `||` rather than `??`, so that an empty file name also gets the general text.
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
