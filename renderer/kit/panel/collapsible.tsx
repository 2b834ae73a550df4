/*
 * Puts the kit's data attributes on the headless collapsible, and builds on it a disclosure that
 * swaps a short preview for the full content. `Disclosure` owns a single `expanded` signal: the
 * trigger changes it through `onOpenChange`, and the preview, the summary and the content read it.
 */
import { Collapsible as Base } from "@kobalte/core/collapsible"
import { type ComponentProps, createSignal, type JSX, type ParentProps, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { slot, withAttributes } from "#renderer/kit/part.ts"
import "./collapsible.css"

export const Collapsible = Object.assign(CollapsibleRoot, {
  Trigger: withAttributes(Base.Trigger, slot("collapsible-trigger")),
  Content: withAttributes(Base.Content, slot("collapsible-content")),
  /** Rotates with the trigger that contains it, also in an accordion. */
  Arrow: (props: ComponentProps<"span">) => (
    <span data-slot="collapsible-arrow" {...props}>
      <Icon data-slot="collapsible-arrow-icon" name="chevron-down" size="small" />
    </span>
  )
})

interface DisclosureProps extends ParentProps {
  /** Shown while the content is hidden. */
  preview?: JSX.Element
  summary: JSX.Element | ((expanded: boolean) => JSX.Element)
  class?: string
}

/** A short preview that expands to the full content. The content stays mounted, so it keeps its state. */
export function Disclosure(props: DisclosureProps) {
  const [expanded, setExpanded] = createSignal(false)
  // Called in the markup, so a summary function reads `expanded()` there and its text follows each
  // toggle.
  const summary = () => {
    const given = props.summary
    return typeof given === "function" ? given(expanded()) : given
  }
  // `forceMount` leaves the content in the document while closed, so `hidden` has to do the
  // hiding.
  return (
    <div data-component="disclosure" class={props.class}>
      <Show when={!expanded()}>{props.preview}</Show>
      <Collapsible variant="ghost" forceMount open={expanded()} onOpenChange={setExpanded}>
        <Collapsible.Trigger>
          {summary()}
          <Collapsible.Arrow />
        </Collapsible.Trigger>
        <Collapsible.Content hidden={!expanded()}>{props.children}</Collapsible.Content>
      </Collapsible>
    </div>
  )
}

function CollapsibleRoot(props: ComponentProps<typeof Base<"div">> & { variant?: "normal" | "ghost" }) {
  const [own, rest] = splitProps(props, ["variant"])
  // `variant` is split off so that it isn't passed on as a prop. `rest` comes last, so a caller
  // can override the data attributes.
  return <Base data-component="collapsible" data-variant={own.variant || "normal"} {...rest} />
}
