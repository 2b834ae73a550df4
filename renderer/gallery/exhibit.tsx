/*
 * Frames gallery samples in a titled section and lines them up in rows.
 */
import type { ParentProps } from "solid-js"

/**
 * Solid omits an undefined attribute, so data-wide exists only on wide exhibits.
 */
export const Exhibit = (props: ParentProps<{ title: string; wide?: boolean }>) => (
  <section data-component="exhibit" data-wide={props.wide ? "" : undefined}>
    <h2>{props.title}</h2>
    {props.children}
  </section>
)

export const Row = (props: ParentProps) => <div data-component="exhibit-row">{props.children}</div>
