/*
 * Shows the size of a change as two numbers or, in the bars variant, as a small drawing. Both take
 * the same counts and leave the adding up to the counts module.
 */
import { createMemo, Index, Show } from "solid-js"
import { type Bar, changeBars, type ChangeCounts, sumChanges } from "#renderer/content/diff/counts.ts"
import "./changes.css"

interface Props {
  changes: ChangeCounts
  class?: string | undefined
}

/**
 * Bars start 4 units apart and are 2 wide, so five take 4 × 4 + 2 = 18, the width of the view box.
 * Without changes they are still drawn, all neutral.
 */
export const DiffChanges = (props: Props & { variant?: "default" | "bars" | undefined }) => (
  <Show when={props.variant === "bars"} fallback={<DiffChangesCounts changes={props.changes} class={props.class} />}>
    <span data-component="diff-changes" data-variant="bars" class={props.class}>
      <svg viewBox="0 0 18 14" width="18" height="14" aria-hidden="true">
        <Index each={changeBars(props.changes)}>
          {(bar, index) => <rect x={index * 4} width="2" height="14" rx="1" fill={fills[bar()]} />}
        </Index>
      </svg>
    </span>
  </Show>
)

/** Renders nothing if there are no changes. */
export function DiffChangesCounts(props: Props) {
  // The condition and both numbers share this one sum.
  const sum = createMemo(() => sumChanges(props.changes))
  return (
    <Show when={sum().additions + sum().deletions > 0}>
      <span data-component="diff-changes" data-variant="default" class={props.class}>
        <span data-slot="diff-changes-additions">+{sum().additions}</span>
        <span data-slot="diff-changes-deletions">−{sum().deletions}</span>
      </span>
    </Show>
  )
}

const fills: Record<Bar, string> = {
  added: "var(--icon-diff-add-base)",
  deleted: "var(--icon-diff-delete-base)",
  neutral: "var(--icon-weak-base)"
}
