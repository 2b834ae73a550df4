import { For, Match, Show, Switch, untrack } from "solid-js"
import { type KnowledgeMarketItem, MARKET_ORDERS } from "#common/cloud/knowledge.ts"
import { LibraryEmpty, LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import type { MarketBridge } from "#renderer/knowledge/bridge.ts"
import { createKnowledgeMarket } from "#renderer/knowledge/market/market-controller.ts"
import { MarketCover, MarketFacts } from "#renderer/knowledge/market/market-item.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "../search/search-view.css"

interface KnowledgeMarketProps {
  market: MarketBridge
  /** The id of the open knowledge base. */
  active: string | undefined
  onOpen: (item: KnowledgeMarketItem) => void
}

export function KnowledgeMarket(props: KnowledgeMarketProps) {
  const { t } = useLanguage()
  const market = untrack(() => createKnowledgeMarket(props.market))
  const { state } = market
  return (
    <div data-component="knowledge-market">
      <Select
        aria-label={t("quorvel.market.order")}
        options={MARKET_ORDERS}
        current={state.order}
        label={(order) => t(`quorvel.market.order.${order}`)}
        onSelect={market.sort}
      />
      <ul data-component="knowledge-works" aria-busy={state.busy !== false}>
        <For each={state.items}>
          {(item) => (
            <li aria-current={item.id === props.active || undefined}>
              <MarketCover item={item} />
              <div>
                <button type="button" onClick={() => props.onOpen(item)}>
                  {item.name}
                </button>
                <MarketFacts item={item} />
                <Show when={item.description}>{(text) => <p data-slot="snippet">{text()}</p>}</Show>
              </div>
            </li>
          )}
        </For>
      </ul>
      <Switch>
        <Match when={state.failed}>
          <LibraryFailure
            action={
              <Button size="compact" variant="ghost" onClick={() => void market.load(state.page > 0)}>
                {t("quorvel.knowledge.retry")}
              </Button>
            }
          >
            {t("quorvel.knowledge.error")}
          </LibraryFailure>
        </Match>
        <Match when={state.busy === "load"}>
          <LibraryLoading />
        </Match>
        <Match when={state.items.length === 0}>
          <LibraryEmpty icon="library">{t("quorvel.market.empty")}</LibraryEmpty>
        </Match>
        <Match when={market.hasMore()}>
          <Button
            data-slot="more"
            size="small"
            variant="outline"
            disabled={state.busy !== false}
            onClick={() => void market.load(true)}
          >
            <Show when={state.busy === "more"}>
              <Loader />
            </Show>
            {t("quorvel.knowledge.more")}
          </Button>
        </Match>
      </Switch>
    </div>
  )
}
