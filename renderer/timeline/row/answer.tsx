// A row with one part of an answer, or with a group of tool calls.

import { createMemo, Match, Show, Switch } from "solid-js"
import { sameItems } from "#renderer/kit/same-items.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { editsBefore } from "#renderer/timeline/artifact/parts.ts"
import type { ProjectedTurn } from "#renderer/timeline/model/projection.ts"
import type { TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"
import { turnDurationMs } from "#renderer/timeline/model/turns.ts"
import { PartDisplay } from "#renderer/timeline/part/display.tsx"
import type { PartRef } from "#renderer/timeline/part/group.ts"
import { RegisteredToolGroup } from "#renderer/timeline/part/tool-group.tsx"
import type { RowProps, RowScope } from "#renderer/timeline/row/props.ts"
import { toolInfo } from "#renderer/timeline/tool/info.ts"
import { partDefaultOpen } from "#renderer/timeline/tool/open.ts"

type Props = RowProps<"AssistantPart">

// While an answer streams in, `aria-busy` keeps screen readers from starting again at each word.
export const AssistantPartRow = (props: Props) => (
  <div aria-busy={props.turn.isWorking()}>
    <Switch>
      <Match when={props.row.group.type === "part" && props.row.group.ref}>
        {(ref) => <SinglePart {...props} partRef={ref()} />}
      </Match>
      <Match when={props.row.group.type === "context" && props.row.group.refs}>
        {(refs) => <ToolRun {...props} refs={refs()} />}
      </Match>
    </Switch>
  </div>
)

/** Whether the row shows the diff of a file. `byDefault` is the user's setting. */
export function showsFileEdit(row: TimelineRow, turn: ProjectedTurn, scope: RowScope, byDefault: boolean) {
  if (row.kind !== "AssistantPart" || row.group.type !== "part") return false
  const part = partOf(turn, row.group.ref)
  const isEdit = part?.type === "tool" && toolInfo(part.tool)?.opensWith === "edit"
  return isEdit && (scope.isOpen(row.group.key) ?? byDefault)
}

function SinglePart(props: Props & { partRef: PartRef }) {
  const { general } = useSettings()
  const part = createMemo(() => partOf(props.turn, props.partRef))
  const message = createMemo(() => props.turn.answers.find(({ id }) => id === props.partRef.messageID))
  const earlierEdits = createMemo(
    () => {
      const shown = part()
      return shown ? editsBefore(shown, props.turn.shownParts(), props.turn.answers[0]?.path.cwd) : []
    },
    [],
    { equals: sameItems }
  )
  // A card with several edits opens if any of them would.
  const defaultOpen = createMemo(() => {
    const opens = [part(), ...earlierEdits()].map(
      (call) => call && partDefaultOpen(call, general.shellToolPartsExpanded(), general.editToolPartsExpanded())
    )
    return opens.find(Boolean) ?? opens[0]
  })
  // The card keeps the user's choice when it shows a later edit of its file.
  const openKey = () => props.row.group.key
  const copyPartID = createMemo(() =>
    props.turn.isWorking() ? null : props.turn.shownParts().findLast(({ type }) => type === "text")?.id
  )

  function setOpen(open: boolean) {
    props.scope.setOpen(openKey(), open)
    props.onSizeChange()
  }

  return (
    <Show when={message()}>
      {(message) => (
        <Show when={part()}>
          {(part) => (
            <PartDisplay
              {...props.scope.files}
              part={part()}
              message={message()}
              cardKey={props.row.group.key}
              earlierEdits={earlierEdits()}
              showAssistantCopyPartID={copyPartID()}
              turnDurationMs={turnDurationMs(props.turn)}
              defaultOpen={defaultOpen()}
              toolOpen={props.scope.isOpen(openKey()) ?? defaultOpen()}
              onToolOpenChange={setOpen}
              deferToolContent
              virtualizeDiff={false}
              onContentRendered={props.onSizeChange}
            />
          )}
        </Show>
      )}
    </Show>
  )
}

function ToolRun(props: Props & { refs: readonly PartRef[] }) {
  const openKey = () => `context:${props.row.group.key}`
  const parts = createMemo(
    () => props.refs.map((ref) => partOf(props.turn, ref)).filter((part) => part?.type === "tool"),
    [],
    { equals: sameItems }
  )
  const isLast = () => props.turn.rows().findLast(({ kind }) => kind === "AssistantPart") === props.row
  return (
    <RegisteredToolGroup
      parts={parts()}
      open={props.scope.isOpen(openKey())}
      onOpenChange={(open) => props.scope.setOpen(openKey(), open)}
      onSizeChange={props.onSizeChange}
      busy={props.turn.isWorking() && isLast()}
    />
  )
}

const partOf = (turn: ProjectedTurn, { partID }: PartRef) => turn.shownParts().find(({ id }) => id === partID)
