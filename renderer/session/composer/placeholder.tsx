import { Show } from "solid-js"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./placeholder.css"

/** Replaces the editor until the stored prompt has loaded, because it would conflict with text typed earlier. */
export function PromptPlaceholder(props: { text?: string | undefined }) {
  const { t } = useLanguage()
  return (
    <div data-component="session-prompt-placeholder" aria-busy="true">
      <Show when={props.text}>{(text) => <p>{text()}</p>}</Show>
      <DelayedLoadingStatus>{t("prompt.loading")}</DelayedLoadingStatus>
    </div>
  )
}
