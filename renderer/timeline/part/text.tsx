// The streamed text of an answer, and of the reasoning before it.

import { createMemo, createSignal, Show } from "solid-js"
import type { AssistantMessage, Message, ReasoningPart, TextPart } from "#common/records/message.ts"
import { withReferences } from "#renderer/content/citation/reference.ts"
import type { CitationSource } from "#renderer/content/citation/source.ts"
import { answerMarkup } from "#renderer/content/copy.ts"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import type { UiI18n } from "#renderer/kit/language/i18n.tsx"
import { Collapsible } from "#renderer/kit/panel/collapsible.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { agentName } from "#renderer/state/model/agent-name.ts"
import { modelName } from "#renderer/state/model/model-name.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import { readPartText } from "#renderer/sync/session/data.ts"
import { CopyButton } from "#renderer/timeline/part/action.tsx"
import { renderable } from "#renderer/timeline/part/group.ts"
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
  onCited?: (sources: readonly CitationSource[]) => void
}) {
  const streaming = () => props.message.role === "assistant" && props.message.time.completed === undefined
  const brokenOff = () => props.message.role === "assistant" && props.message.error !== undefined
  const shown = createPacedValue(() => props.text, streaming)
  /** An answer ends a moment before its last words are shown. Until then, an open formula is still unfinished. */
  const isGrowing = () => streaming() || shown() !== props.text
  return (
    <Show when={shown()}>
      <Markdown
        text={shown()}
        cacheKey={props.cacheKey}
        streaming={isGrowing()}
        brokenOff={brokenOff()}
        // Finished texts are measured together in one layout when the conversation opens.
        onRendered={streaming() ? props.onRendered : undefined}
        onCited={props.onCited}
      />
    </Show>
  )
}

/** Returns the part's id if it has visible text. Used as the key, so that another part gets a new component. */
function useShownID(props: PartProps) {
  const data = useData()
  return () => renderable(props.part, true, data.store.part_text_accum_delta) && props.part.id
}

function CompactionSummary(props: PartProps<TextPart>) {
  const { t } = useLanguage()
  const [expanded, setExpanded] = createSignal(false)
  function onOpenChange(open: boolean) {
    setExpanded(open)
    if (props.onContentRendered) queueMicrotask(props.onContentRendered)
  }
  return (
    <Collapsible variant="ghost" open={expanded()} onOpenChange={onOpenChange}>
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
  const data = useData()
  const language = useLanguage()
  const [cited, setCited] = createSignal<readonly CitationSource[]>([])
  let actions: HTMLDivElement | undefined
  const text = () => readPartText(data.store.part_text_accum_delta, props.part)
  const answer = () => (props.message.role === "assistant" ? props.message : undefined)
  const lastTextID = () =>
    data.store.part[props.message.id]?.findLast((part) => part.type === "text" && hasText(part))?.id
  const hasText = (part: TextPart) => renderable(part, false, data.store.part_text_accum_delta)
  const hasCopyButton = createMemo(() => {
    const chosen = answer() && props.showAssistantCopyPartID
    return props.part.id === (chosen === undefined ? lastTextID() : chosen)
  })
  const interrupted = () => props.message.role === "assistant" && wasInterrupted(props.message)
  const markup = () => {
    const shown = actions?.parentElement?.querySelector('[data-component="markdown"]')
    return shown ? answerMarkup(shown) : ""
  }

  return (
    <>
      <PacedMarkdown
        text={text()}
        cacheKey={props.part.id}
        message={props.message}
        onRendered={props.onContentRendered}
        onCited={setCited}
      />
      <Show when={hasCopyButton()}>
        <div ref={actions} data-slot="text-part-actions" data-interrupted={flag(interrupted())}>
          <CopyButton
            text={withReferences(text(), cited())}
            markup={markup}
            label={language.t("ui.message.copyResponse")}
          />
          <Show when={answer()} keyed>
            {(message) => (
              <span data-slot="text-part-meta">
                {answerMeta(message, data.store.provider, language, props.turnDurationMs)}
                {data.renderAssistantMeta?.(message)}
              </span>
            )}
          </Show>
        </div>
      </Show>
    </>
  )
}

/** The line below an answer, with the agent, the model and the duration. */
function answerMeta(message: AssistantMessage, catalog: ProviderCatalog, language: UiI18n, turnDurationMs?: number) {
  const { created, completed } = message.time
  const durationMs = turnDurationMs ?? (completed === undefined ? undefined : completed - created)
  return [
    agentName(message.agent, language.t),
    modelName(catalog.all.get(message.providerID)?.models[message.modelID]?.name ?? message.modelID),
    durationMs !== undefined && durationMs >= 0 && formatDuration(durationMs, language),
    // Below any other answer, a divider says it.
    message.summary && wasInterrupted(message) && language.t("ui.message.interrupted")
  ]
    .filter(Boolean)
    .join(" · ")
}

const wasInterrupted = (message: AssistantMessage) => message.error?.name === "MessageAbortedError"

function formatDuration(durationMs: number, { t, intl }: UiI18n) {
  const seconds = Math.round(durationMs / 1000)
  const format = (count: number) => count.toLocaleString(intl())
  if (seconds < 60) return t("ui.message.duration.seconds", { count: format(seconds) })
  const minutes = Math.floor(seconds / 60)
  return t("ui.message.duration.minutesSeconds", { minutes: format(minutes), seconds: format(seconds % 60) })
}
