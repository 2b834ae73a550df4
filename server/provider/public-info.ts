import { Schema } from "effect"
import { type ProviderInfo, ProviderModel } from "#common/provider.ts"
import { withoutSecrets } from "#server/llm/sensitive-name.ts"

/** A copy that may leave the process: plain data, and no secret in it. */
export const toPublicInfo = ({ key: _, options, models, ...provider }: ProviderInfo): ProviderInfo => {
  const shown = Object.entries(models)
    .filter(([, model]) => isModel(model))
    .map(([id, model]) => [id, { ...model, options: publicCopy(model.options), headers: publicCopy(model.headers) }])
  return { ...provider, options: publicCopy(options), models: Object.fromEntries(shown) }
}

const isModel = Schema.is(ProviderModel)

const publicCopy = <T>(settings: T): T =>
  withoutSecrets(JSON.parse(JSON.stringify(settings, (_, value) => (typeof value === "bigint" ? `${value}` : value))))
