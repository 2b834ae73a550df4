import { Schema } from "effect"
import { type ConfigInfo } from "#common/config/config.ts"
import { type JsonRecord } from "#common/json.ts"
import { type ProviderInfo, ProviderModel } from "#common/provider.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"
import { withoutSecrets } from "#server/llm/sensitive-name.ts"

/**
 * A copy that may leave the process: plain data, and no secret in it. Not every secret has a telling name, so what the
 * configuration fills in from the environment or a file is shown as `written` has it.
 */
export const toPublicInfo = (
  { key: _, options, models, ...provider }: ProviderInfo,
  written: ConfigInfo
): ProviderInfo => {
  const entry = written.provider?.[provider.id]
  const shown = Object.entries(models)
    .filter(([, model]) => isModel(model))
    .map(([id, model]) => {
      const { options, headers } = entry?.models?.[id] ?? {}
      return [
        id,
        { ...model, options: publicCopy(model.options, options), headers: publicCopy(model.headers, headers) }
      ]
    })
  return { ...provider, options: publicCopy(options, entry?.options), models: Object.fromEntries(shown) }
}

const isModel = Schema.is(ProviderModel)

const publicCopy = (settings: JsonRecord, written: JsonRecord = {}): JsonRecord => {
  const text = JSON.stringify(mergeRecords(settings, written), (_, value) =>
    typeof value === "bigint" ? `${value}` : value
  )
  return withoutSecrets(JSON.parse(text))
}
