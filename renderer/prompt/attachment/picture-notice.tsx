import { Show } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { ImagePart } from "#renderer/prompt/state/parts.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import "./picture-notice.css"

/** Says that the chosen model can't see the attached pictures. If they are sent, it only gets a note about them. */
export function PictureNotice(props: { attachments: readonly ImagePart[]; selection: ModelSelection }) {
  const { t } = useLanguage()
  const model = () => props.selection.current()
  const hasPicture = () => props.attachments.some(({ mime }) => mime.startsWith("image/"))
  return (
    <Show when={hasPicture() && model()?.capabilities.input.image === false}>
      <p data-component="picture-notice" role="status">
        <Icon name="warning" size="small" />
        {t("prompt.attachment.unseen", { model: model()?.name ?? "" })}
      </p>
    </Show>
  )
}
