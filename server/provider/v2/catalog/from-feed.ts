// Records of the public catalogue as a location has them.

import type { ModelCost, ModelV2, ProviderApi } from "#common/v2/provider.ts"
import { type FeedCost, type FeedModel, type FeedProvider, pricesOf } from "#server/provider/catalox/record.ts"
import type { Editable } from "#server/runtime/registry/records.ts"

type FeedMode = NonNullable<NonNullable<FeedModel["experimental"]>["modes"]>[string]

interface Overlay {
  readonly name?: string
  readonly cost?: readonly ModelCost[]
  readonly request?: FeedMode["provider"] | undefined
}

export const apiOf = ({ npm, api: url }: Pick<FeedProvider, "npm" | "api">): ProviderApi => ({
  ...(npm === undefined ? { type: "native", settings: {} } : { type: "aisdk", package: npm }),
  ...(url !== undefined && { url })
})

export function applyModel(
  model: Editable<ModelV2>,
  provider: Pick<FeedProvider, "npm">,
  feed: FeedModel,
  { name = feed.name, cost = costOf(feed.cost), request }: Overlay = {}
) {
  const { npm, api } = feed.provider ?? {}
  // With an address alone it still speaks as its provider does.
  const own = api === undefined ? npm : (npm ?? provider.npm)
  const { context, input, output } = feed.limit
  Object.assign(model, {
    name,
    api: { id: feed.id, ...apiOf({ ...(own !== undefined && { npm: own }), ...(api !== undefined && { api }) }) },
    capabilities: {
      tools: feed.tool_call ?? false,
      input: [...(feed.modalities?.input ?? [])],
      output: [...(feed.modalities?.output ?? [])]
    },
    variants: [],
    time: { released: released(feed.release_date) },
    cost: [...cost],
    status: feed.status ?? "active",
    enabled: true,
    limit: {
      context: Math.floor(context),
      ...(input !== undefined && { input: Math.floor(input) }),
      output: Math.floor(output)
    }
  } satisfies Partial<ModelV2>)
  if (feed.family === undefined) delete model.family
  else model.family = feed.family
  Object.assign(model.request.headers, request?.headers)
  Object.assign(model.request.body, request?.body)
}

/** In epoch milliseconds; 0 for what is no date. */
export const released = (date = "") => (/^\d{4}-/.test(date) && Date.parse(date)) || 0

/** The base prices, and then those of long contexts. */
export function costOf(feed: FeedCost = {}): readonly ModelCost[] {
  const { tiers = [], context_over_200k: over200K } = feed
  return [
    pricesOf(feed),
    ...tiers.map(({ tier: { type, size }, ...prices }) => ({
      tier: { type, size: Math.floor(size) },
      ...pricesOf(prices)
    })),
    ...(over200K === undefined ? [] : [{ tier: { type: "context" as const, size: 200_000 }, ...pricesOf(over200K) }])
  ]
}

/** A mode's own prices take the place of the model's; a tier that only one of them has stays. */
export function mergeCost(model: readonly ModelCost[], mode: FeedCost | undefined): readonly ModelCost[] {
  if (mode === undefined) return model
  const [base, ...own] = costOf(mode)
  const tiers = new Map([...model.slice(1), ...own].map((cost) => [cost.tier?.size, cost]))
  return [base!, ...tiers.values()]
}
