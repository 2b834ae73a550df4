import { createSignal, Show } from "solid-js"
import type { KnowledgeMarketItem } from "#common/cloud/knowledge.ts"
import { flag } from "#renderer/kit/part.ts"
import "./cover.css"

/** A picture, or the name's first character where there is none. */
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
