import type { PriceRow } from "#common/cloud/price.ts"
import { isRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/provider.ts"

export interface ModelPlan {
  mode: string
  multiplier: string
  list: string | undefined
}

export function modelPlan({ providerID, options }: ProviderModel): ModelPlan | undefined {
  const plan = options["quorvelPlan"]
  if (providerID !== "quorvel" || !isRecord(plan)) return undefined
  const { mode, multiplier, list } = plan
  if (typeof mode !== "string" || typeof multiplier !== "string") return undefined
  return { mode, multiplier, list: typeof list === "string" ? list : undefined }
}

/** Without a live quote, returns the regular price, because a promotion may have ended. */
export function planPrice(plan: ModelPlan, prices: readonly PriceRow[] | undefined) {
  const quote = prices?.find((row) => row.id === plan.mode)
  return { multiplier: quote?.multiplier ?? plan.list ?? plan.multiplier, list: quote?.list }
}
