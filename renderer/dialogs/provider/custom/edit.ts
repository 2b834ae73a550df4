// Edits the entry of an existing custom provider. Whatever it contains beyond the form's fields is kept.

import { isRecord } from "#common/json.ts"
import { parseBaseURL } from "#common/provider/provider-address.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { OPENAI_COMPATIBLE, type SaveInput } from "#renderer/dialogs/provider/custom/validate.ts"
import { type Preset, presetAt } from "#renderer/dialogs/provider/presets.ts"

export type EditedProvider = NonNullable<ReturnType<typeof editableProvider>>
type Pairs = Readonly<Record<string, string>>

/** Returns an entry with an address and models. The server sends no secrets, so key and secret headers are missing. */
export function editableProvider(providerID: string, config: ConfigInfo) {
  const entry = config.provider?.[providerID]
  const baseURL = entry?.options?.baseURL
  const headers = entry?.options?.["headers"]
  const models = Object.entries(entry?.models ?? {}).map(([id, { name }]) => [id, name ?? id] as const)
  if (!entry || !baseURL || !parseBaseURL(baseURL) || models.length === 0) return undefined
  return {
    providerID,
    baseURL,
    name: entry.name ?? providerID,
    npm: entry.npm,
    env: entry.env?.[0],
    whitelist: entry.whitelist && [...entry.whitelist],
    models: Object.fromEntries(models),
    headers: Object.fromEntries(
      Object.entries(isRecord(headers) ? headers : {}).map(([name, value]) => [name, `${value}`])
    )
  }
}

/** Returns the existing entry for a preset's address, whatever its id. */
export function findEntryOfPreset(preset: Preset, config: ConfigInfo) {
  const ids = Object.keys(config.provider ?? {}).filter((id) => !config.disabled_providers?.includes(id))
  const id = ids.find((id) => presetAt(config.provider?.[id]?.options?.baseURL ?? "") === preset)
  return id === undefined ? undefined : editableProvider(id, config)
}

/** Whether the new address has the same origin, to which credentials are bound. */
export const keepsCredentials = (previous: EditedProvider, baseURL: string) =>
  parseBaseURL(previous.baseURL)?.origin === parseBaseURL(baseURL)?.origin

/** Returns a patch that removes everything that could contain a secret, whether or not the page knows it. */
export const credentialRemovalPatch = ({ models }: EditedProvider) => ({
  env: [],
  options: { apiKey: null, headers: null },
  models: Object.fromEntries(Object.keys(models).map((id) => [id, { headers: null }]))
})

/** Returns the change of the entry. The server merges it deeply, and null removes a field. */
export function editPatch(previous: EditedProvider, { key, config }: SaveInput) {
  const { npm, name, env, options, models, whitelist } = config
  const headers = { ...removalPatch(previous.headers, options.headers ?? {}), ...options.headers }
  const keptEnv = env?.[0] === previous.env && keepsCredentials(previous, options.baseURL)
  // Whitelisted models of the catalog's provider with the same id have no entry, and stay listed.
  const listedOnly = previous.whitelist?.filter((id) => !Object.hasOwn(previous.models, id))
  return {
    name,
    ...(previous.npm === (presetAt(previous.baseURL)?.npm ?? OPENAI_COMPATIBLE) && { npm }),
    ...(!keptEnv && { env: env ?? [] }),
    options: {
      baseURL: options.baseURL,
      ...(Object.keys(headers).length > 0 && { headers }),
      // A key in the entry would take precedence over the new one.
      ...((key || (env && !keptEnv)) && { apiKey: null })
    },
    models: { ...removalPatch(previous.models, models), ...models },
    ...((whitelist || listedOnly) && { whitelist: [...new Set([...(listedOnly ?? []), ...Object.keys(models)])] })
  }
}

const removalPatch = (before: Pairs, after: object) =>
  Object.fromEntries(Object.keys(before).flatMap((name) => (Object.hasOwn(after, name) ? [] : [[name, null]])))
