import { Record, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { type ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import { withoutSecrets } from "#server/llm/secrets.ts"

/**
 * Returns a copy for clients: plain data without secrets. Settings are shown as written in the configuration, because a
 * value from an environment variable or file can be a secret whatever its name.
 */
export function toPublicInfo({ key: _, options, models, ...provider }: ProviderInfo, config: ConfigInfo): ProviderInfo {
  const entry = config.provider?.[provider.id]
  const publicModels = Record.map(Record.filter(models, isModel), (model, id) => {
    const { options, headers, variants, provider: modelProvider } = entry?.models?.[id] ?? {}
    return {
      ...model,
      api: { ...model.api, url: modelProvider?.api ?? entry?.api ?? model.api.url },
      options: publicCopy(model.options, options),
      headers: publicCopy(model.headers, headers),
      variants: Record.map(model.variants, (variant, name) => publicCopy(variant, variants?.[name]))
    }
  })
  return { ...provider, options: publicCopy(options, entry?.options), models: publicModels }
}

const isModel = Schema.is(ProviderModel)

const publicCopy = <Settings extends JsonRecord>(settings: Settings, configured: JsonRecord = {}): Settings =>
  plainCopy(mergeRecords(settings, configured) as Settings)

/** Returns what JSON can represent of the record, without members whose name sounds like a secret. */
export function plainCopy<Value extends object>(value: Value): Value {
  const text = JSON.stringify(value, (_, member) => (typeof member === "bigint" ? `${member}` : member))
  return withoutSecrets(JSON.parse(text))
}
