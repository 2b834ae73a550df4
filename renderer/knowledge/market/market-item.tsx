import { createSignal, Show } from "solid-js"
import type { KnowledgeMarketItem } from "#common/cloud/knowledge.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./market-item.css"

/** Shows the cover picture, or the first character of the name if there is none. */
export function MarketCover(props: { item: Pick<KnowledgeMarketItem, "name" | "cover">; large?: boolean }) {
  const [hasFailed, setFailed] = createSignal(false)
  return (
    <span data-component="market-cover" data-large={flag(props.large)} aria-hidden="true">
      {[...props.item.name.trim()][0]}
      <Show when={!hasFailed() && props.item.cover}>
        {(address) => (
          <img src={address()} alt="" referrerpolicy="no-referrer" loading="lazy" onError={() => setFailed(true)} />
        )}
      </Show>
    </span>
  )
}

/** The publisher of a knowledge base, its size, subscribers and rating. */
export function MarketFacts(props: { item: KnowledgeMarketItem }) {
  const { t, plural } = useLanguage()
  const facts = () => [
    props.item.owner,
    props.item.certified && t("quorvel.market.certified"),
    plural("quorvel.market.documents", props.item.docs),
    props.item.subscribers > 0 && plural("quorvel.market.subscribers", props.item.subscribers),
    props.item.rating !== undefined && t("quorvel.market.rating", { rating: props.item.rating.toFixed(1) })
  ]
  return <p data-slot="work-line">{facts().filter(Boolean).join(" · ")}</p>
}
