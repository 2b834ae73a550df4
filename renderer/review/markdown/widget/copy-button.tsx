import { createEffect } from "solid-js"
import { createCopy } from "#renderer/kit/clipboard.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"

/** Copies the code beside its host. */
export function MarkdownCopyButton(props: { host: HTMLElement }) {
  const { t } = useI18n()
  const { copied, copy } = createCopy()
  const label = () => t(copied() ? "ui.message.copied" : "ui.message.copy")
  const code = () => props.host.parentElement?.querySelector("pre")?.textContent ?? ""

  createEffect(() => {
    if (copied()) props.host.setAttribute("data-copied", "true")
    else props.host.removeAttribute("data-copied")
  })

  return (
    <Tooltip placement="top" value={label()}>
      <IconButton
        variant="ghost-muted"
        icon={copied() ? "check" : "outline-copy"}
        iconSize="small"
        aria-label={label()}
        onClick={() => copy(code())}
      />
    </Tooltip>
  )
}
