// Reads the gateway's catalogue of models.

import type { PriceRow } from "#common/cloud/price.ts"
import { type JsonRecord, optionalText, recordOf, withoutAbsent } from "#common/json.ts"
import { isPositiveInteger, recordsOf } from "#desktop/cloud/answer.ts"
import { modelFetch } from "#desktop/cloud/gateway/fetch.ts"
import { type ModelPricing, modelPricing, quoteOf } from "#desktop/cloud/gateway/pricing.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { type Cloud, endpoint } from "#desktop/cloud/settings.ts"

/**
 * A model always has an id and a name. An optional member is missing if the catalogue has no valid
 * value for it.
 */
export interface GatewayModel {
  id: string
  name: string
  pricing?: ModelPricing
  inputModalities?: ("text" | "image")[]
  visionBillingMode?: string
  limit?: ModelLimit
  /** The limit for requests with images. */
  visionLimit?: ModelLimit
}

/** Numbers of tokens. */
interface ModelLimit {
  context: number
  /**
   * At most as large as `context`.
   */
  output: number
}

const TIMEOUT_MS = 15_000

export const models = async (cloud: Cloud, gateway: string) => modelsOf(await catalogRows(cloud, gateway))

/** Returns the rows of the catalogue unchanged. */
export async function catalogRows(cloud: Cloud, gateway: string) {
  // The signal also covers what `modelFetch` does before the request, such as reading the usage.
  const init = { headers: { "X-Quorvel-Model-Catalog": "2" }, signal: AbortSignal.timeout(TIMEOUT_MS) }
  const response = await modelFetch(cloud, gateway, `${endpoint(gateway)}/models`, init)
  if (!response.ok) {
    discardBody(response)
    throw new Error("Quorvel模型目录暂不可用")
  }
  const { data } = recordOf(await response.json())
  if (!Array.isArray(data)) throw new Error("Quorvel模型目录格式异常")
  return recordsOf(data)
}

export const modelsOf = (rows: readonly JsonRecord[]) => rows.flatMap(modelOf)

/**
 * Leaves out models without a valid price. A promoted model contributes the price quoted now, not
 * its regular one.
 */
export async function modelPrices(cloud: Cloud, gateway: string): Promise<PriceRow[]> {
  const rows = await models(cloud, gateway)
  return rows.flatMap(({ id, pricing }) => (pricing ? [{ id, ...quoteOf(pricing) }] : []))
}

/**
 * Returns an empty array for a row without a usable id, so that `flatMap` drops it. An id such as
 * "a b" is refused because of its space.
 */
function modelOf(row: JsonRecord): GatewayModel[] {
  const { id, input_modalities: inputs } = row
  if (typeof id !== "string" || !/^[\w.-]+$/.test(id)) return []
  // Each field is checked on its own, so an invalid one doesn't cost the model its place.
  const details = withoutAbsent({
    pricing: modelPricing(row["pricing"]),
    inputModalities: Array.isArray(inputs) ? inputs.filter(isModality) : undefined,
    visionBillingMode: optionalText(row["vision_billing_mode"]),
    limit: modelLimit(row["context_window"], row["max_output_tokens"]),
    visionLimit: modelLimit(row["vision_context_window"], row["vision_max_output_tokens"])
  })
  // An empty name is replaced by the id too.
  return [{ id, name: optionalText(row["name"]) || id, ...details }]
}

/**
 * Needs both numbers: a context of 10 with an output of 20, or with none, gives no limit.
 */
const modelLimit = (context: unknown, output: unknown) =>
  isPositiveInteger(context) && isPositiveInteger(output) && output <= context ? { context, output } : undefined

const isModality = (value: unknown) => value === "text" || value === "image"
