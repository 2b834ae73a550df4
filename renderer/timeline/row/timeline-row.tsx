// The component for each kind of row.

import { type Component, For, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { CommentCard } from "#renderer/prompt/attachment/card.tsx"
import { SessionRetry, TurnFailure } from "#renderer/timeline/failure/card.tsx"
import { messageComments } from "#renderer/timeline/message/message-content.ts"
import { UserMessageDisplay } from "#renderer/timeline/message/user.tsx"
import type { RowKind, TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"
import { AssistantPartRow } from "#renderer/timeline/row/answer.tsx"
import { TimelineDiffSummaryRow } from "#renderer/timeline/row/diffs.tsx"
import type { RowProps } from "#renderer/timeline/row/props.ts"
import { messageAnchor } from "#renderer/timeline/scroll/hash.ts"
import "./timeline-row.css"

export const TimelineRowView = (props: RowProps) => (
  <Show when={viewOf(props.row.kind)} fallback={<div data-slot="turn-gap" />}>
    {(view) => (
      <div
        id={isAnchor(props.row) ? messageAnchor(props.row.userMessageID) : undefined}
        data-message-id={props.row.userMessageID}
        data-timeline-row={props.row.kind}
        data-follows={flag(followsPart(props.row))}
      >
        <Speaker {...props} />
        <Dynamic component={view()} {...props} />
      </div>
    )}
  </Show>
)

/** A heading for screen readers, whose users jump from one message to the next with it. */
function Speaker(props: RowProps) {
  const { t } = useLanguage()
  function speaker(): "user" | "assistant" | undefined {
    // A request to summarise the conversation has no text.
    if (isAnchor(props.row)) return props.turn.summaryRequest() ? undefined : "user"
    return props.row.kind === "AssistantPart" && !props.row.previousAssistantPart ? "assistant" : undefined
  }
  return <Show when={speaker()}>{(speaker) => <h2 class="sr-only">{t(`ui.message.speaker.${speaker()}`)}</h2>}</Show>
}

const viewOf = <Kind extends RowKind>(kind: Kind): Component<RowProps<Kind>> | undefined => views[kind]

const views: { [Kind in RowKind]: Component<RowProps<Kind>> | undefined } = {
  TurnGap: undefined,
  CommentStrip: (props) => (
    <For each={messageComments(props.turn.userParts())}>
      {({ comment, path, selection }) => <CommentCard comment={comment} path={path} selection={selection} tooltip />}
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
    // The divider is shown as soon as compaction starts, and also if it fails.
    const isCompacted = () => props.turn.answers.some(({ summary, time, error }) => summary && time.completed && !error)
    const text = () => (isCompacted() ? "ui.sessionTurn.compacted" : "ui.sessionTurn.compaction")
    return <>{t(props.row.label === "compaction" ? text() : "ui.message.interrupted")}</>
  },
  AssistantPart: AssistantPartRow,
  Thinking(props) {
    const { t } = useLanguage()
    const text = (topic: string | undefined) =>
      topic ? t("ui.sessionTurn.status.thinkingWithTopic", { topic }) : t("ui.sessionTurn.status.thinking")
    return <TextShimmer text={text(props.row.reasoningHeading)} />
  },
  Retry: (props) => (
    <SessionRetry turn={props.turn} status={props.scope.status()} revert={props.scope.actions()?.revert} />
  ),
  DiffSummary: TimelineDiffSummaryRow,
  Error: (props) => (
    <TurnFailure
      turn={props.turn}
      cause={props.row.cause}
      text={props.row.text}
      revert={props.scope.actions()?.revert}
    />
  )
}

const isAnchor = (row: TimelineRow) => row.kind === "CommentStrip" || (row.kind === "UserMessage" && row.anchor)
const followsPart = (row: TimelineRow) => row.kind === "AssistantPart" && row.previousAssistantPart
