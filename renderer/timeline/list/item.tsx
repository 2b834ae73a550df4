/*
 * Draws one row of the virtual list at the place that the list gives it, and hands the real height
 * back. The key links everything: it finds the place and the row, and the row's user message finds
 * the turn. The content is measured once it is mounted and again whenever the drawn row reports a
 * new size.
 */
import { createMemo, createSignal, ErrorBoundary, onMount, Show, untrack } from "solid-js"
import { RowFailure } from "#renderer/timeline/failure/card.tsx"
import type { VirtualRows } from "#renderer/timeline/list/virtual.ts"
import type { TimelineProjection } from "#renderer/timeline/model/projection.ts"
import type { RowKind } from "#renderer/timeline/model/timeline-row-model.ts"
import { holdsFileEdit } from "#renderer/timeline/row/answer.tsx"
import type { RowScope } from "#renderer/timeline/row/props.ts"
import { TimelineRowView } from "#renderer/timeline/row/timeline-row.tsx"

/** Until a row has been drawn once. */
export const estimatedSizes: Record<RowKind, number> = {
  TurnGap: 24,
  CommentStrip: 56,
  UserMessage: 76,
  TurnDivider: 44,
  AssistantPart: 96,
  Thinking: 32,
  DiffSummary: 96,
  Error: 96,
  Retry: 96
}

/** One row at its place. The outer box has the height that the list knows, the inner one the real height. */
export function VirtualTimelineRow(props: {
  key: string
  rows: VirtualRows
  projection: TimelineProjection
  scope: RowScope
}) {
  const place = createMemo(() => props.rows.placed().get(props.key))
  const row = createMemo(() => props.projection.rowByKey().get(props.key))
  const turn = createMemo(() => props.projection.turn(row()?.userMessageID ?? ""))

  // A diff is drawn a moment after its row, which keeps the height that it had meanwhile.
  const [reserved, setReserved] = createSignal(
    untrack(() => {
      // Read once, when the row is created. A measured height of 300 exceeds the 96 of
      // `AssistantPart`, so a row with a file edit reserves `300px`. A row of 96 or less, or one
      // never measured, reserves nothing.
      const [known, first, its] = [place(), row(), turn()]
      const wasTall = known?.isMeasured && known.size > estimatedSizes.AssistantPart
      return wasTall && first && its && holdsFileEdit(first, its) ? `${known.size}px` : undefined
    })
  )

  let content!: HTMLDivElement
  onMount(() => props.rows.measure(content))
  // The reserve goes first, since the minimum height would otherwise hold the box open and a row
  // that became shorter would be measured too tall.
  function handleSizeChange() {
    setReserved(undefined)
    props.rows.measure(content)
  }

  return (
    <div data-timeline-key={props.key} style={{ top: `${place()?.top}px`, height: `${place()?.size}px` }}>
      <div ref={content} data-index={place()?.index} style={{ "min-height": reserved() }}>
        <ErrorBoundary fallback={(error, reset) => <RowFailure error={error} onRetry={reset} />}>
          <Show when={turn()}>
            {(turn) => (
              <Show when={row()}>
                {(row) => (
                  <TimelineRowView row={row()} turn={turn()} scope={props.scope} onSizeChange={handleSizeChange} />
                )}
              </Show>
            )}
          </Show>
        </ErrorBoundary>
      </div>
    </div>
  )
}
