// The rows of a session. Each turn has memos of its own, so a change recomputes one turn, and a text delta no row at
// all.

import { type Accessor, createComputed, createMemo, createSelector, createSignal, mapArray, on } from "solid-js"
import type { AssistantMessage, Message, Part, UserMessage } from "#common/message.ts"
import type { SessionStatus } from "#common/session.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { readPartText, type SessionData } from "#renderer/sync/session/data.ts"
import { constructMessageRows, saysNothing } from "#renderer/timeline/model/construct.ts"
import { reasoningHeading } from "#renderer/timeline/model/heading.ts"
import { reuseTimelineRows, rowKey, type TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"
import { assembleTurns } from "#renderer/timeline/model/turns.ts"
import { renderable } from "#renderer/timeline/part/group.ts"

export type TimelineProjection = ReturnType<typeof createTimelineProjection>
export type ProjectedTurn = NonNullable<ReturnType<TimelineProjection["turn"]>>

interface ProjectionInput {
  /** The messages before the revert point. Must be a new array whenever one is added or removed. */
  messages: Accessor<readonly Message[]>
  data: Accessor<Pick<SessionData, "part" | "part_text_accum_delta">>
  status: Accessor<SessionStatus["type"]>
  showReasoningSummaries: Accessor<boolean>
  inlineComments: Accessor<boolean>
}

export function createTimelineProjection(input: ProjectionInput) {
  // `on` doesn't track the messages themselves, because a message never moves to another turn.
  const turns = createMemo(on(input.messages, assembleTurns))
  const users = createMemo(() => Array.from(turns().values(), ({ user }) => user), [], { equals: sameItems })
  const activeMessageID = createMemo(() => users().at(-1)?.id)
  const isActive = createSelector(activeMessageID)
  const isFirst = createSelector(() => users()[0]?.id)
  const answersTo = (user: UserMessage): readonly AssistantMessage[] => turns().get(user.id)?.answers ?? []
  const partsOf = (message: Message): readonly Part[] => input.data().part[message.id] ?? []
  const summaryRequest = (user: UserMessage) => partsOf(user).find((part) => part.type === "compaction")
  const textOf = (part: Part) => readPartText(input.data().part_text_accum_delta, part)

  /** A text delta re-runs only the memo of its own part, whose value changes with the part's first text. */
  function whileRenderable(part: Part) {
    const drawn = createMemo(() =>
      renderable(part, input.showReasoningSummaries(), input.data().part_text_accum_delta) ? part : undefined
    )
    return drawn
  }

  function projectTurn(user: UserMessage) {
    const [answers, setAnswers] = createSignal(answersTo(user), { equals: sameItems })
    const status = () => (isActive(user.id) ? input.status() : "idle")
    const parts = createMemo(() => answers().flatMap(partsOf))
    const drawn = createMemo(mapArray(parts, whileRenderable))
    const shown = createMemo(() => drawn().flatMap((part) => part() ?? []), [], { equals: sameItems })
    const heading = createMemo(() =>
      status() === "busy" && !input.showReasoningSummaries() ? firstHeading() : undefined
    )

    function firstHeading() {
      for (const part of parts()) {
        const found = part.type === "reasoning" && reasoningHeading(textOf(part))
        if (found) return found
      }
      return undefined
    }

    /** The user message without an answer: this one, or an earlier one if automatic compaction came in between. */
    function unanswered() {
      for (const turn of [...turns().values()].slice(0, users().indexOf(user) + 1).reverse()) {
        const shown = turn.answers.flatMap(partsOf).filter((part) => renderable(part))
        const summary = summaryRequest(turn.user)
        if (!saysNothing(shown) || summary?.auto === false) return undefined
        if (!summary) return turn.user
      }
      return undefined
    }

    const rows = createMemo<readonly TimelineRow[]>((previous) =>
      reuseTimelineRows(
        previous,
        constructMessageRows({
          user,
          answers: answers(),
          userParts: partsOf(user),
          shown: shown(),
          isFirst: isFirst(user.id),
          status: status(),
          showReasoning: input.showReasoningSummaries(),
          inlineComments: input.inlineComments(),
          reasoningHeading: heading
        })
      )
    )

    return {
      user,
      get answers() {
        return answers()
      },
      refreshAnswers: () => setAnswers(answersTo(user)),
      rows,
      shown,
      userParts: () => partsOf(user),
      unanswered,
      summaryRequest: () => summaryRequest(user),
      isActive: () => isActive(user.id),
      isWorking: () => status() !== "idle"
    }
  }

  const projected = createMemo(mapArray(users, projectTurn))
  // One computation updates all turns. If each turn tracked the list, a new message would recompute the rows of all.
  createComputed(() => projected().forEach((turn) => turn.refreshAnswers()))
  const turnByID = createMemo(() => new Map(projected().map((turn) => [turn.user.id, turn])))
  const rows = createMemo(() => projected().flatMap((turn) => turn.rows()), [], { equals: sameItems })
  const rowByKey = createMemo(() => new Map(rows().map((row) => [rowKey(row), row])))
  const keys = createMemo(() => [...rowByKey().keys()], [], { equals: sameItems })

  return { rows, keys, rowByKey, activeMessageID, turn: (userMessageID: string) => turnByID().get(userMessageID) }
}
