// Tells screen readers an answer once it is complete, because they would start again at each word of a growing text.

import { createEffect, on } from "solid-js"
import type { SessionStatus } from "#common/records/session.ts"
import { useCitations } from "#renderer/content/citation/citation-context.ts"
import { replaceMarkdownCitations } from "#renderer/content/citation/source.ts"
import { markdownClient } from "#renderer/content/markdown/client/client.ts"
import { announce } from "#renderer/kit/announcement.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { readPartText } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"
import type { TimelineProjection } from "#renderer/timeline/model/projection.ts"

interface Conversation {
  projection: TimelineProjection
  status: () => SessionStatus["type"]
}

/** The beginning of an answer, at most 400 characters. An announcement can't be paused, only stopped. */
const beginning = /^.{0,400}/su

/** Announces only answers that end while the conversation is shown. */
export function announceAnswers({ projection, status }: Conversation) {
  const { t } = useLanguage()
  const sync = useSync()
  const citations = useCitations()
  const turn = () => projection.turn(projection.activeMessageID() ?? "")
  const lastMessage = () => turn()?.answers.at(-1)
  // After a lost connection, the status may arrive before the end of the answer.
  const hasEnded = () => status() === "idle" && Boolean(lastMessage()?.time.completed ?? lastMessage()?.error)

  /**
   * Returns undefined if the turn has ended without an answer. What went wrong is announced by its card. Many models tick
   * off their last tasks after the answer.
   */
  function findAnswer() {
    const part = turn()
      ?.shownParts()
      .findLast((part) => part.type !== "reasoning" && !(part.type === "tool" && part.tool === "todowrite"))
    return part?.type === "text" && !lastMessage()?.error && !lastMessage()?.summary ? part : undefined
  }

  async function announceAnswer() {
    const answer = findAnswer()
    if (!answer) return
    const markdown = readPartText(sync().data.part_text_accum_delta, answer)
    const text = await toPlainText(replaceMarkdownCitations(markdown, citations(answer.id), () => ""))
    const start = beginning.exec(text)?.[0] ?? ""
    const rest = start.length < text.length ? `… ${t("session.messages.answerContinues")}` : ""
    announce(`${t("notification.session.responseReady.title")}\n${start}${rest}`)
  }

  let hasWorked = false
  createEffect(
    on([status, hasEnded], ([status, hasEnded]) => {
      if (status !== "idle") hasWorked = true
      if (!hasWorked || !hasEnded) return
      hasWorked = false
      announceAnswer().catch(logFailure("announce the answer"))
    })
  )
}

async function toPlainText(markdown: string) {
  const { html } = await markdownClient.parseMarkdown(markdown, true)
  return new DOMParser().parseFromString(html, "text/html").body.textContent.trim()
}
