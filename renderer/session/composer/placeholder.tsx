import { Show } from "solid-js"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./placeholder.css"

/** Stands in the editor's place until the stored prompt has been read: what is typed earlier would compete with it. */
export function PromptPlaceholder(props: { text?: string | undefined }) {
  const { t } = useLanguage()
  return (
    <div data-component="session-prompt-placeholder" aria-busy="true">
      <Show when={props.text}>{(text) => <p>{text()}</p>}</Show>
      <DelayedLoadingStatus>{t("prompt.loading")}</DelayedLoadingStatus>
    </div>
  )
}
