import { splitProps } from "solid-js"
import { IconButton, type IconButtonProps } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import "./edge.css"

/** A handle at the edge of the page content that opens a closed sidebar again. */
export function SidebarEdgeButton(props: IconButtonProps & { side: "left" | "right"; label: string }) {
  const [own, rest] = splitProps(props, ["side", "label", "class"])
  return (
    <IconButton
      variant="plain"
      class={`qv-sidebar-edge-button ${own.class ?? ""}`.trim()}
      data-edge={own.side}
      aria-label={own.label}
      title={own.label}
      {...rest}
    >
      <span data-slot="sidebar-edge-grip">
        <Icon name={own.side === "left" ? "chevron-right" : "chevron-left"} />
      </span>
    </IconButton>
  )
}
