import { For, Show } from "solid-js"
import { markedRuns } from "#renderer/knowledge/paper/markup.ts"

/** Draws the search's marks, and everything else as plain text. */
export const Marked = (props: { text: string }) => (
  <For each={markedRuns(props.text)}>
    {(run) => (
      <Show when={run.marked} fallback={run.text}>
        <mark>{run.text}</mark>
      </Show>
    )}
  </For>
)
