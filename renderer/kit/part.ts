// Small pieces for dressing the headless components.

import { createComponent, type JSX, mergeProps } from "solid-js"

/** A headless part with the attributes that the style sheet matches. The caller's own props win. */
export function marked<Props extends object>(
  part: (props: Props) => JSX.Element,
  marks: Record<`data-${string}`, string>
): (props: Props) => JSX.Element {
  return (props) => {
    const merged = mergeProps(marks, props)
    return createComponent(part, merged as Props)
  }
}

/** The `data-slot` of a part, for `marked`. */
export const slot = (name: string) => ({ "data-slot": name })

/** For attributes that count by their presence: `data-open={false}` would write "false". */
export const flag = (on: unknown) => (on ? "" : undefined)
