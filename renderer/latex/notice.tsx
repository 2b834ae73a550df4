/*
 * Renders a message bar with an icon, optional extra controls and an optional close button. It
 * keeps no state: closing only calls `onDismiss`, so the owner has to remove the notice.
 */
import { type JSX, type ParentProps, Show } from "solid-js"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./notice.css"

/** A message across the whole width of the tab. */
export function LatexNotice(
  props: ParentProps<{ tone: "error" | "info"; action?: JSX.Element; onDismiss?: () => void }>
) {
  const { t } = useLanguage()
  // Screen readers announce an `alert` when it appears, which suits errors; a `note` doesn't
  // interrupt.
  return (
    <div data-component="latex-notice" data-tone={props.tone} role={props.tone === "error" ? "alert" : "note"}>
      <Icon name={props.tone === "error" ? "circle-alert" : "info"} />
      <p>{props.children}</p>
      {props.action}
      <Show when={props.onDismiss}>
        <ToolButton icon="close" size="small" label={t("common.dismiss")} onClick={() => props.onDismiss?.()} />
      </Show>
    </div>
  )
}
