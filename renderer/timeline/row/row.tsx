// What each kind of row shows.

import { type Component, For, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { SessionStatus } from "#common/session.ts"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { CommentCardV2 } from "#renderer/prompt/attachment/card.tsx"
import { SessionRetry, TurnFailure } from "../failure/card.tsx"
import { messageComments } from "../message/content.ts"
import { type MessageActions, UserMessageDisplay } from "../message/user.tsx"
import type { ProjectedTurn } from "../model/projection.ts"
import type { RowKind, TimelineRow } from "../model/row.ts"
import type { FileAccess } from "../part/props.ts"
import { messageAnchor } from "../scroll/hash.ts"
import { AssistantPartRow } from "./answer.tsx"
import { TimelineDiffSummaryRow } from "./diffs.tsx"
import "./row.css"

/** What the rows of one timeline share. */
export interface RowScope {
  files: FileAccess
  actions: () => MessageActions | undefined
  status: () => SessionStatus | undefined
  /** What the user has opened or closed. It outlives a row that scrolls out of the page. */
  isOpen: (key: string) => boolean | undefined
  setOpen: (key: string, open: boolean) => void
}

export interface RowProps<Kind extends RowKind = RowKind> {
  row: TimelineRow<Kind>
  turn: ProjectedTurn
  scope: RowScope
  onSizeChange: () => void
}

export function TimelineRowView<Kind extends RowKind>(props: RowProps<Kind>) {
  const row = (): TimelineRow => props.row
  const view = (): Component<RowProps<Kind>> | undefined => views[props.row.kind]
  return (
    <Show when={view()} fallback={<div data-slot="turn-gap" />}>
      {(view) => (
        <div
          id={isAnchor(row()) ? messageAnchor(row().userMessageID) : undefined}
          data-message-id={row().userMessageID}
          data-timeline-row={row().kind}
          data-follows={flag(followsPart(row()))}
        >
          <Dynamic component={view()} {...props} />
        </div>
      )}
    </Show>
  )
}

const views: { [Kind in RowKind]: Component<RowProps<Kind>> | undefined } = {
  TurnGap: undefined,
  CommentStrip: (props) => (
    <For each={messageComments(props.turn.userParts())}>
      {({ comment, path, selection }) => <CommentCardV2 comment={comment} path={path} selection={selection} tooltip />}
    </For>
  ),
  UserMessage: (props) => (
    <UserMessageDisplay
      message={props.turn.user}
      parts={props.turn.userParts()}
      comments={props.row.anchor ? messageComments(props.turn.userParts()) : []}
      actions={props.scope.actions()}
    />
  ),
  TurnDivider(props) {
    const { t } = useLanguage()
    return <>{t(props.row.label === "compaction" ? "ui.sessionTurn.compacted" : "ui.message.interrupted")}</>
  },
  AssistantPart: AssistantPartRow,
  Thinking(props) {
    const { t } = useLanguage()
    const text = (topic: string | undefined) =>
      topic ? t("ui.sessionTurn.status.thinkingWithTopic", { topic }) : t("ui.sessionTurn.status.thinking")
    return <TextShimmer text={text(props.row.reasoningHeading)} />
  },
  Retry: (props) => <SessionRetry status={props.scope.status()} />,
  DiffSummary: TimelineDiffSummaryRow,
  Error: (props) => <TurnFailure turn={props.turn} text={props.row.text} revert={props.scope.actions()?.revert} />
}

const isAnchor = (row: TimelineRow) => row.kind === "CommentStrip" || (row.kind === "UserMessage" && row.anchor)
const followsPart = (row: TimelineRow) => row.kind === "AssistantPart" && row.previousAssistantPart
