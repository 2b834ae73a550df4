// The passages that a search by the agent has found.

import { For, Show } from "solid-js"
import { isUUID } from "#common/json.ts"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Disclosure } from "#renderer/kit/panel/collapsible.tsx"
import { highlightMatches } from "#renderer/knowledge/paper/markup.ts"
import { HighlightedText } from "#renderer/knowledge/paper/paper-text.tsx"
import type { KnowledgePassage, KnowledgeResults } from "#renderer/platform/event/tool.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import "./results-view.css"

/** Passages up to this length are shown in full. */
const PREVIEW_LENGTH = 160

export function KnowledgeResultsView(props: { result: KnowledgeResults; onBack?: (() => void) | undefined }) {
  const { t } = useLanguage()
  return (
    <section data-component="knowledge-results" aria-label={t("quorvel.knowledgeResults.title")}>
      <Show when={props.onBack}>
        {(back) => (
          <Button data-slot="back" variant="ghost" size="compact" icon="back" onClick={() => back()()}>
            {t("quorvel.knowledge.title")}
          </Button>
        )}
      </Show>
      <header>
        <h2>{t("quorvel.knowledgeResults.title")}</h2>
        <h3>{props.result.query}</h3>
        <p>{t("quorvel.knowledgeResults.count", { shown: props.result.items.length, total: props.result.total })}</p>
      </header>
      <Show
        when={props.result.items.length > 0}
        fallback={<LibraryEmpty icon="search">{t("quorvel.knowledgeResults.empty")}</LibraryEmpty>}
      >
        <ol>
          <For each={props.result.items}>
            {(passage, index) => <Passage passage={passage} query={props.result.query} number={index() + 1} />}
          </For>
        </ol>
      </Show>
    </section>
  )
}

function Passage(props: { passage: KnowledgePassage; query: string; number: number }) {
  const { t } = useLanguage()
  const excerpt = (length?: number) => (
    <HighlightedText text={highlightMatches(props.passage.excerpt.slice(0, length), [props.query])} />
  )
  const facts = () =>
    [props.passage.author, translateMessage(t, props.passage.source), props.passage.year].filter(Boolean).join(" · ")
  // Documents on this computer have a UUID, which means nothing to the user.
  const hasName = (): boolean => !isUUID(props.passage.identifier)
  const isLong = () => props.passage.excerpt.length > PREVIEW_LENGTH
  return (
    <li>
      <h4>{props.passage.title || t("quorvel.knowledgeResults.passage", { index: props.number })}</h4>
      <Show when={facts()}>{(text) => <small>{text()}</small>}</Show>
      <Show when={isLong()} fallback={<blockquote>{excerpt()}</blockquote>}>
        <Disclosure
          preview={<blockquote data-slot="preview">{excerpt(2 * PREVIEW_LENGTH)}</blockquote>}
          summary={(isOpen) => t(isOpen ? "quorvel.resources.collapse" : "quorvel.knowledgeResults.expand")}
        >
          <blockquote>{excerpt()}</blockquote>
        </Disclosure>
      </Show>
      <Show when={props.passage.truncated}>
        <small>{t("quorvel.knowledgeResults.truncated")}</small>
      </Show>
      <Show when={hasName() && props.passage.identifier}>
        {(value) => <small>{t("quorvel.knowledgeResults.identifier", { value: value() })}</small>}
      </Show>
    </li>
  )
}
