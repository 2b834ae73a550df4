import { createEffect, createSignal, onCleanup } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"

const COPIED_MS = 2000

/** Copies the code beside its host. */
export function MarkdownCopyButton(props: { host: HTMLElement }) {
  const { t } = useI18n()
  const [copied, setCopied] = createSignal(false)
  const label = () => t(copied() ? "ui.message.copied" : "ui.message.copy")
  let timer: number | undefined

  async function copy() {
    const text = props.host.parentElement?.querySelector("pre")?.textContent
    if (!text) return
    try {
      await navigator.clipboard.writeText(text)
    } catch (error) {
      return console.warn("Could not write to the clipboard", error)
    }
    setCopied(true)
    clearTimeout(timer)
    timer = setTimeout(setCopied, COPIED_MS, false)
  }

  createEffect(() => {
    if (copied()) props.host.setAttribute("data-copied", "true")
    else props.host.removeAttribute("data-copied")
  })
  onCleanup(() => clearTimeout(timer))

  return (
    <Tooltip placement="top" value={label()}>
      <IconButton
        variant="ghost-muted"
        icon={copied() ? "check" : "outline-copy"}
        iconSize="small"
        aria-label={label()}
        onClick={copy}
      />
    </Tooltip>
  )
}
