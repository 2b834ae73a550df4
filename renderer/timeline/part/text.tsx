// Streamed prose: the text of an answer, and the reasoning before it.

import { createMemo, createSignal, Show } from "solid-js"
import type { Message, ReasoningPart, TextPart } from "#common/message.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Collapsible } from "#renderer/kit/panel/collapsible.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Markdown } from "#renderer/review/markdown/markdown.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { readPartText } from "#renderer/sync/session/data.ts"
import { CopyButton } from "#renderer/timeline/part/action.tsx"
import { renderable } from "#renderer/timeline/part/group.ts"
import { answerMeta, wasInterrupted } from "#renderer/timeline/part/meta.ts"
import { createPacedValue } from "#renderer/timeline/part/paced.ts"
import type { PartProps } from "#renderer/timeline/part/props.ts"
import "./text.css"

export function TextPartDisplay(props: PartProps<TextPart>) {
  const isSummary = () => props.message.role === "assistant" && props.message.summary === true
  return (
    <Show when={useShownID(props)()} keyed>
      {(id) => (
        <div data-component="text-part" data-timeline-part-id={id} data-compaction-summary={flag(isSummary())}>
          <Show when={isSummary()} fallback={<Answer {...props} />}>
            <CompactionSummary {...props} />
          </Show>
        </div>
      )}
    </Show>
  )
}

export function ReasoningPartDisplay(props: PartProps<ReasoningPart>) {
  const data = useData()
  const text = () => readPartText(data.store.part_text_accum_delta, props.part)
  return (
    <Show when={useShownID(props)()} keyed>
      {(id) => (
        <div data-component="reasoning-part" data-timeline-part-id={id}>
          <PacedMarkdown text={text()} cacheKey={id} message={props.message} onRendered={props.onContentRendered} />
        </div>
      )}
    </Show>
  )
}

function PacedMarkdown(props: {
  text: string
  cacheKey: string
  message: Message
  onRendered: (() => void) | undefined
}) {
  const streaming = () => props.message.role === "assistant" && props.message.time.completed === undefined
  const brokenOff = () => props.message.role === "assistant" && props.message.error !== undefined
  const shown = createPacedValue(() => props.text, streaming)
  return (
    <Show when={shown()}>
      <Markdown
        text={shown()}
        cacheKey={props.cacheKey}
        streaming={streaming()}
        brokenOff={brokenOff()}
        // Finished texts are many when a conversation opens, and one layout measures them all.
        onRendered={streaming() ? props.onRendered : undefined}
      />
    </Show>
  )
}

/** The part's id while it has something to show. Keyed by it, a display starts afresh for another part. */
function useShownID(props: PartProps) {
  const data = useData()
  return () => renderable(props.part, true, data.store.part_text_accum_delta) && props.part.id
}

function CompactionSummary(props: PartProps<TextPart>) {
  const { t } = useI18n()
  const [expanded, setExpanded] = createSignal(false)
  function change(open: boolean) {
    setExpanded(open)
    if (props.onContentRendered) queueMicrotask(props.onContentRendered)
  }
  return (
    <Collapsible variant="ghost" open={expanded()} onOpenChange={change}>
      <Collapsible.Trigger>
        {t("ui.messagePart.compaction")}
        <Collapsible.Arrow />
      </Collapsible.Trigger>
      <Collapsible.Content>
        <Answer {...props} />
      </Collapsible.Content>
    </Collapsible>
  )
}

function Answer(props: PartProps<TextPart>) {
  const [data, i18n] = [useData(), useI18n()]
  const text = () => readPartText(data.store.part_text_accum_delta, props.part)
  const answer = () => (props.message.role === "assistant" ? props.message : undefined)
  const lastTextID = () =>
    data.store.part[props.message.id]?.findLast((part) => part.type === "text" && hasText(part))?.id
  const hasText = (part: TextPart) => renderable(part, false, data.store.part_text_accum_delta)
  const offersCopy = createMemo(() => {
    const chosen = answer() && props.showAssistantCopyPartID
    return props.part.id === (chosen === undefined ? lastTextID() : chosen)
  })
  const interrupted = () => props.message.role === "assistant" && wasInterrupted(props.message)

  return (
    <>
      <PacedMarkdown
        text={text()}
        cacheKey={props.part.id}
        message={props.message}
        onRendered={props.onContentRendered}
      />
      <Show when={offersCopy()}>
        <div data-slot="text-part-actions" data-interrupted={flag(interrupted())}>
          <CopyButton text={text()} label={i18n.t("ui.message.copyResponse")} />
          <Show when={answer()} keyed>
            {(message) => (
              <span data-slot="text-part-meta">
                {answerMeta(message, data.store.provider, i18n, props.turnDurationMs)}
                {data.renderAssistantMeta?.(message)}
              </span>
            )}
          </Show>
        </div>
      </Show>
    </>
  )
}
