/*
 * Shows a series of tool calls as one expandable row whose title gives their number and state.
 * Memos over the parts tell whether calls are running, have failed or were applied, and both the
 * title and the open state follow from them. The calls' own cards arrive as children and learn
 * through a context whether they are alone. The label comes from the first part only, so the
 * caller must pass parts that belong to the same group.
 */
import { createEffect, createMemo, on, type ParentProps } from "solid-js"
import { recordOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { createOpenState } from "#renderer/timeline/tool/open.ts"
import type { ToolGroupProps } from "#renderer/timeline/tool/registry.ts"
import { isRefusal } from "#renderer/workbench/tool/call.ts"
import { SingleCallContext } from "#renderer/workbench/tool/card/card.tsx"
import { documentToolGroup } from "#renderer/workbench/tool/card/grouping.ts"
import { localize } from "#renderer/workbench/tool/label.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"
import "./card.css"

/** Combines successive calls for one document in one row. It expands when a call fails. */
export function LatexToolGroup(props: ParentProps<ToolGroupProps>) {
  const { t, intl } = useLanguage()
  const isRunning = createMemo(() => props.parts.some((part) => isPending(part.state.status)))
  const isSingleCall = createMemo(() => props.parts.length === 1)
  const failedCount = createMemo(() => props.parts.filter(hasFailed).length)
  // `every` is also true for an empty list, but title() uses the result only if a first part
  // exists.
  const isApplied = createMemo(() => props.parts.every(wasApplied))

  // A row that scrolls back into view keeps the state that the user has chosen, until another call fails.
  const [open, setOpen] = createOpenState({
    // Applies to failures that are already there when the row is created. Later ones are handled
    // by the effect below.
    get defaultOpen() {
      return failedCount() > 0
    },
    get open() {
      return props.open
    },
    onOpenChange(next) {
      props.onOpenChange?.(next)
      props.onSizeChange?.()
    }
  })
  // Runs when the number of failures changes, not when any call finishes. If the user has closed a
  // row with one failure, a second one opens it again, while a further success leaves it closed.
  createEffect(on(failedCount, (count) => count > 0 && setOpen(true), { defer: true }))

  function title() {
    const group = props.parts[0] && documentToolGroup(props.parts[0])
    const count = props.parts.length
    // Applied suggestions have a wording of their own, which needs every part to be applied. One
    // that is still open or was refused leads to the general keys below.
    if (group?.suggestion && isApplied()) return t(`quorvel.review.applied${isSingleCall() ? "Single" : ""}`, { count })
    const keyPrefix = group?.suggestion ? "quorvel.review.submissions" : "quorvel.tools.group"
    const state = failedCount() > 0 ? "Failed" : isRunning() ? "Running" : ""
    const title = group ? localize(group.label, intl()) : ""
    // The key is assembled from prefix, state and number: three suggestions with one failure give
    // "quorvel.review.submissionsFailed", and one running call of another kind gives
    // "quorvel.tools.groupRunningSingle". A failure takes precedence over calls that are still
    // running. Each combination needs its own translation, and a search for a complete key doesn't
    // lead here.
    return t(`${keyPrefix}${state}${isSingleCall() ? "Single" : ""}`, { title, count, failed: failedCount() })
  }

  // Only a single call has a subject, since the calls of a larger group can have different ones.
  function subject() {
    const [part] = props.parts
    return part && isSingleCall() ? describeQuorvelTool(part.tool, part.state.input, intl())?.subtitle : undefined
  }

  return (
    <div data-component="latex-tool-submissions" data-timeline-part-ids={props.parts.map(({ id }) => id).join(",")}>
      <BasicTool
        status={isRunning() ? "running" : "completed"}
        trigger={{ title: title(), subtitle: subject(), titleClass: isSingleCall() ? undefined : "tool-sentence" }}
        open={open()}
        onOpenChange={setOpen}
        allowOpenWhilePending
        defer
      >
        <div data-slot="tool-list">
          <SingleCallContext.Provider value={isSingleCall}>{props.children}</SingleCallContext.Provider>
        </div>
      </BasicTool>
    </div>
  )
}

/**
 * A refused call doesn't have the status "error", so its output has to be checked too.
 */
const hasFailed = (part: ToolPart) => part.state.status === "error" || isRefusal(finishedTool(part)?.json())

/** Whether smart approval has accepted the proposed changes. */
const wasApplied = (part: ToolPart) => recordOf(finishedTool(part)?.json())["applied"] === true
