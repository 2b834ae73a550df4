// A published knowledge base and its content.

import { onMount, Show, untrack } from "solid-js"
import type { KnowledgeMarketItem } from "#common/cloud/knowledge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import type { MarketBridge } from "#renderer/knowledge/bridge.ts"
import { DocumentListView } from "#renderer/knowledge/browse/document-list-view.tsx"
import { createDocumentList } from "#renderer/knowledge/browse/document-list.ts"
import { MarketCover, MarketFacts } from "#renderer/knowledge/market/market-item.tsx"
import { WorkLine } from "#renderer/knowledge/paper/paper-text.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface KnowledgeMarketDetailProps {
  market: MarketBridge
  /** Not reactive: each item gets its own view. */
  item: KnowledgeMarketItem
  /** Whether the agent may search it. */
  inScope: boolean
  /** Whether it is in the account's library. */
  inLibrary: boolean
  onAddToScope: () => void
  onClose: () => void
}

export function KnowledgeMarketDetail(props: KnowledgeMarketDetailProps) {
  const { t } = useLanguage()
  const item = untrack(() => props.item)
  const documentList = untrack(() => createDocumentList(() => item.id, props.market.browse))
  let article!: HTMLElement
  // Not the button: Space would then close what has just opened.
  onMount(() => article.focus({ preventScroll: true }))
  return (
    <section data-component="knowledge-detail" aria-label={item.name}>
      <header>
        <ToolButton icon="back" label={t("quorvel.knowledge.back")} onClick={() => props.onClose()} />
        <span>{t("quorvel.market.title")}</span>
      </header>
      <article ref={article} tabIndex={0}>
        <div data-slot="market-head">
          <MarketCover item={item} large />
          <div>
            <h2>{item.name}</h2>
            <MarketFacts item={item} />
            <p data-slot="note">{t(item.owned ? "quorvel.market.owned" : "quorvel.market.subscribed")}</p>
          </div>
        </div>
        <Show when={item.description}>{(text) => <p data-slot="text">{text()}</p>}</Show>
        <Show when={props.inLibrary && !props.inScope}>
          <Button data-slot="read" size="small" icon="check" onClick={() => props.onAddToScope()}>
            {t("quorvel.market.addToScope")}
          </Button>
        </Show>
        <Show when={documentList.folder()}>
          {(folder) => (
            <div data-slot="folder">
              <ToolButton icon="back" label={t("quorvel.knowledge.parent")} onClick={documentList.leaveFolder} />
              <h3>{folder().name}</h3>
            </div>
          )}
        </Show>
        <DocumentListView documentList={documentList} empty={t("quorvel.market.emptyFolder")}>
          {(document) => (
            <li>
              <b>{document.name}</b>
              <WorkLine work={{ ...document, journal: "", publisher: "" }} />
            </li>
          )}
        </DocumentListView>
      </article>
    </section>
  )
}
