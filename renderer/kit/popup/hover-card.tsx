import { HoverCard as Base, type HoverCardRootProps } from "@kobalte/core/hover-card"
import { type JSX, splitProps } from "solid-js"
import "./surface.css"
import "./popover.css"

/** A preview that opens while the pointer rests on its trigger, and stays open while the pointer is inside. */
export function HoverCard(props: HoverCardRootProps & { trigger: JSX.Element; mount?: Element; class?: string }) {
  const [own, root] = splitProps(props, ["trigger", "mount", "class", "children"])
  return (
    <Base gutter={4} {...root}>
      <Base.Trigger as="div" data-slot="hover-card-trigger" tabIndex={-1}>
        {own.trigger}
      </Base.Trigger>
      <Base.Portal mount={own.mount ?? document.body}>
        <Base.Content data-component="hover-card-content" class={own.class}>
          <div data-slot="hover-card-body">{own.children}</div>
        </Base.Content>
      </Base.Portal>
    </Base>
  )
}
