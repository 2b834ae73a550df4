// Helpers to style the headless components.

import { createComponent, type JSX, mergeProps } from "solid-js"

/** Adds the attributes that the style sheet matches to a headless component. The caller's props take precedence. */
export function withAttributes<Props extends object>(
  part: (props: Props) => JSX.Element,
  attributes: Record<`data-${string}`, string>
): (props: Props) => JSX.Element {
  return (props) => {
    const merged = mergeProps(attributes, props)
    return createComponent(part, merged as Props)
  }
}

/** The `data-slot` of a part, for `withAttributes`. */
export const slot = (name: string) => ({ "data-slot": name })

/** For attributes that count by their presence, because `data-open={false}` would be rendered as "false". */
export const flag = (on: unknown) => (on ? "" : undefined)
