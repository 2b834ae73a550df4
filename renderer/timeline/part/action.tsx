// The icon buttons of messages and cards.

import { splitProps } from "solid-js"
import { createCopy } from "#renderer/kit/clipboard.ts"
import { IconButton, type IconButtonProps } from "#renderer/kit/control/button.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function MessageActionButton(props: IconButtonProps & { label: string }) {
  const [own, button] = splitProps(props, ["label"])
  return (
    <Tooltip value={own.label} placement="top">
      <IconButton variant="ghost-muted" iconSize="small" aria-label={own.label} {...button} />
    </Tooltip>
  )
}

/** Confirms only if copying has succeeded, and doesn't take the focus. */
export function CopyButton(props: { text: string; markup?: () => string; label?: string }) {
  const { t } = useLanguage()
  const { copied, copy } = createCopy()
  return (
    <MessageActionButton
      icon={copied() ? "check" : "copy"}
      label={copied() ? t("ui.message.copied") : (props.label ?? t("ui.message.copy"))}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => void copy(props.text, props.markup?.())}
    />
  )
}
