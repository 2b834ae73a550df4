import { For, Show } from "solid-js"
import type { KnowledgeDocument } from "#common/cloud/knowledge.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { metaLine } from "#renderer/knowledge/paper/citation.ts"
import { parseHighlights } from "#renderer/knowledge/paper/markup.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./paper-text.css"

/** The authors, year and source of a work. */
export function WorkLine(props: { work: Parameters<typeof metaLine>[0] }) {
  const { locale } = useLanguage()
  return <Show when={metaLine(props.work, locale() !== "en")}>{(line) => <p data-slot="work-line">{line()}</p>}</Show>
}

/** Says why a document, or a part of it, can't be searched yet. */
export function DocumentState(props: { document: Pick<KnowledgeDocument, "state" | "message"> }) {
  const { t } = useLanguage()
  const isWaiting = () => props.document.state === "waiting"
  return (
    <Show when={props.document.message || (isWaiting() && t("quorvel.knowledge.waiting"))}>
      {(text) => (
        <p data-slot="document-state" data-state={props.document.state}>
          <Icon name={isWaiting() ? "queued" : "circle-alert"} size="small" />
          {text()}
        </p>
      )}
    </Show>
  )
}

/** Renders the search service's highlighting, and everything else as plain text. */
export const HighlightedText = (props: { text: string }) => (
  <For each={parseHighlights(props.text)}>
    {(run) => (
      <Show when={run.marked} fallback={run.text}>
        <mark data-component="search-match">{run.text}</mark>
      </Show>
    )}
  </For>
)
