import { splitProps } from "solid-js"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { IconButton, type IconButtonProps } from "./button.tsx"

/** A quiet icon button whose label is its name and its tooltip. */
export function ToolButton(props: IconButtonProps & { label: string }) {
  const [own, rest] = splitProps(props, ["label"])
  return (
    <ControlHint value={own.label}>
      <IconButton variant="ghost" aria-label={own.label} {...rest} />
    </ControlHint>
  )
}
