import { createMemo, For, Show } from "solid-js"
import type { FilePart } from "#common/message.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { Thumbnail } from "#renderer/prompt/attachment/thumbnail.tsx"
import { isPicture } from "#renderer/timeline/message/message-content.ts"
import "./pictures.css"

/** The pictures that an outside tool has returned. */
export function ReturnedPictures(props: { files: readonly FilePart[] | undefined }) {
  const pictures = createMemo(() => (props.files ?? []).filter(isPicture))
  return (
    <Show when={pictures().length > 0}>
      <div data-slot="returned-pictures">
        <For each={pictures()}>{(file) => <ReturnedPicture file={file} />}</For>
      </div>
    </Show>
  )
}

/** A click shows the picture over the whole window. */
function ReturnedPicture(props: { file: FilePart }) {
  const dialog = useDialog()
  const { t } = useLanguage()
  const name = () => props.file.filename || t("ui.message.attachment.alt")

  function preview() {
    const src = props.file.url
    const alt = name()
    void dialog.show(() => <ImagePreview src={src} alt={alt} />)
  }

  return (
    <button type="button" onClick={preview}>
      <Thumbnail id={props.file.id} src={props.file.url} alt={name()} />
    </button>
  )
}
