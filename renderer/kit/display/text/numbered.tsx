import { Show } from "solid-js"
import "./numbered.css"

/** Truncates "Herons (2)" before its number, which alone distinguishes it from "Herons". */
export function NumberedName(props: { name: string }) {
  const number = () => / \(\d+\)$/.exec(props.name)?.[0]
  return (
    <Show when={number()} fallback={props.name}>
      {(number) => (
        <span data-component="numbered-name">
          <span>{props.name.slice(0, -number().length)}</span>
          <span>{number()}</span>
        </span>
      )}
    </Show>
  )
}
