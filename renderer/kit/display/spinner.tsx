import { type ComponentProps, For } from "solid-js"
import { flag } from "#renderer/kit/part.ts"
import "./spinner.css"

/** Pulsing squares in the colour of the text. */
export const Spinner = (props: ComponentProps<"svg">) => (
  <svg data-component="spinner" viewBox="0 0 15 15" fill="currentColor" aria-hidden="true" {...props}>
    <For each={squares}>
      {(square) => (
        <rect
          x={square.column * 4}
          y={square.row * 4}
          width="3"
          height="3"
          rx="1"
          data-outer={flag(square.edges > 0)}
          style={{ "animation-delay": `${(square.column + square.row) * 0.15 - 1.2}s` }}
        />
      )}
    </For>
  </svg>
)

/** Four by four, without the corners. */
const squares = [0, 1, 2, 3]
  .flatMap((row, _, all) =>
    all.map((column) => ({ row, column, edges: Number(row % 3 === 0) + Number(column % 3 === 0) }))
  )
  .filter((square) => square.edges < 2)
