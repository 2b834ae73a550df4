// The quiet icon buttons of messages and cards.

import { createSignal, onCleanup, splitProps } from "solid-js"
import { IconButton, type IconButtonProps } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { writeClipboard } from "./clipboard.ts"

const COPIED_MS = 2000

export function MessageActionButton(props: IconButtonProps & { label: string }) {
  const [own, button] = splitProps(props, ["label"])
  return (
    <Tooltip value={own.label} placement="top">
      <IconButton variant="ghost-muted" iconSize="small" aria-label={own.label} {...button} />
    </Tooltip>
  )
}

/** Says that it has copied only when it has, and leaves the focus where it is. */
export function CopyButton(props: { text: string; label?: string }) {
  const { t } = useI18n()
  const [copied, setCopied] = createSignal(false)
  let timer: number | undefined
  onCleanup(() => clearTimeout(timer))

  async function copy() {
    if (!props.text || !(await writeClipboard(props.text))) return
    setCopied(true)
    clearTimeout(timer)
    timer = setTimeout(() => setCopied(false), COPIED_MS)
  }

  return (
    <MessageActionButton
      icon={copied() ? "check" : "copy"}
      label={copied() ? t("ui.message.copied") : (props.label ?? t("ui.message.copy"))}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => void copy()}
    />
  )
}
