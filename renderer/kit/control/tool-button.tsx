import { splitProps } from "solid-js"
import { IconButton, type IconButtonProps } from "#renderer/kit/control/button.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import type { TooltipProps } from "#renderer/kit/popup/tooltip.tsx"

/** An icon button whose label is also its accessible name and its tooltip. */
export function ToolButton(props: IconButtonProps & { label: string; hintPlacement?: TooltipProps["placement"] }) {
  const [own, rest] = splitProps(props, ["label", "hintPlacement"])
  return (
    <ControlHint value={own.label} placement={own.hintPlacement}>
      <IconButton variant="ghost" aria-label={own.label} {...rest} />
    </ControlHint>
  )
}
