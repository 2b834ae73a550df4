import type { ParentProps } from "solid-js"
import { Tooltip, type TooltipProps } from "#renderer/kit/popup/tooltip.tsx"

/** The tooltip of a control that shows only an icon. */
export const ControlHint = (props: ParentProps<Pick<TooltipProps, "value" | "placement" | "class">>) => (
  <Tooltip
    value={props.value}
    placement={props.placement ?? "bottom"}
    class={`qv-control-hint ${props.class ?? ""}`.trim()}
  >
    {props.children}
  </Tooltip>
)
