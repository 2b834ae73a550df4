import { splitProps } from "solid-js"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { IconButton, type IconButtonProps } from "./button.tsx"

/** A quiet icon button whose label is its name and its tooltip. */
export function ToolButton(props: IconButtonProps & { label: string }) {
  const [own, rest] = splitProps(props, ["label"])
  return (
    <Tooltip value={own.label}>
      <IconButton variant="ghost-muted" aria-label={own.label} {...rest} />
    </Tooltip>
  )
}
