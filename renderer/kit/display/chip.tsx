/*
 * Renders two inline labels as spans that pass their variant to the stylesheet in data attributes.
 * Since the remaining props are spread last, an attribute given by the caller replaces the one set
 * here.
 */
import { type ComponentProps, For, splitProps } from "solid-js"
import "./chip.css"

export function Tag(props: ComponentProps<"span"> & { variant?: "neutral" | "accent"; size?: "normal" | "large" }) {
  const [own, rest] = splitProps(props, ["variant", "size"])
  return (
    <span data-component="tag" data-variant={own.variant ?? "neutral"} data-size={own.size ?? "normal"} {...rest} />
  )
}

/** The keys of a shortcut, in the order in which they are pressed. */
export function Keybind(props: ComponentProps<"span"> & { keys: readonly string[]; variant?: "neutral" | "ghost" }) {
  // `keys` is split off because it is a list for the loop, not an attribute of the span.
  const [own, rest] = splitProps(props, ["keys", "variant"])
  return (
    <span data-component="keybind-v2" data-variant={own.variant ?? "neutral"} {...rest}>
      <For each={own.keys}>{(key) => <kbd data-slot="keybind-v2-key">{key}</kbd>}</For>
    </span>
  )
}
