import type { KnowledgeMarketItem } from "#common/cloud/knowledge.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Who publishes a knowledge base, and how large and well liked it is. */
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
