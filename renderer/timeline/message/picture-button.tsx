import { type JSX, splitProps } from "solid-js"
import type { FilePart } from "#common/records/message.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ImagePreview } from "#renderer/prompt/attachment/preview.tsx"
import { Thumbnail } from "#renderer/prompt/attachment/thumbnail.tsx"

/** A picture of the conversation. A click shows it over the whole window. */
export function PictureButton(props: { file: FilePart } & JSX.ButtonHTMLAttributes<HTMLButtonElement>) {
  const [, rest] = splitProps(props, ["file"])
  const dialog = useDialog()
  const { t } = useLanguage()
  const name = () => props.file.filename || t("ui.message.attachment.alt")

  function preview() {
    const src = props.file.url
    const alt = name()
    void dialog.show(() => <ImagePreview src={src} alt={alt} />)
  }

  return (
    <button type="button" {...rest} onClick={preview}>
      <Thumbnail id={props.file.id} src={props.file.url} alt={name()} />
    </button>
  )
}
