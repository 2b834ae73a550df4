import {
  credentialRemovalPatch,
  type EditedProvider,
  editPatch,
  keepsCredentials
} from "#renderer/dialogs/provider/custom/edit.ts"
import type { SaveInput } from "#renderer/dialogs/provider/custom/validate.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useModels } from "#renderer/state/model/models.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** Stores a new custom provider. Credentials of an earlier provider with this id are never sent to the new address. */
export function useSaveCustomProvider() {
  const serverSDK = useServerSDK()
  const serverSync = useServerSync()
  const models = useModels()
  const { t } = useLanguage()

  return async ({ providerID, key, config }: SaveInput) => {
    const sdk = serverSDK()
    const sync = serverSync()
    if (sdk.protocolKind() === "v2") throw new Error(t("provider.custom.unavailable"))
    // These lists are replaced as a whole, and the file may have changed since the page read it.
    const { data: storedConfig } = await sdk.client.global.config.get()
    const { disabled_providers: disabled = [], enabled_providers: enabled } = storedConfig
    const hadEntry = Object.hasOwn(storedConfig.provider ?? {}, providerID)

    // Removed first, as the server merges deeply and would keep the old entry's headers.
    if (hadEntry) await sdk.client.global.config.update({ config: { provider: { [providerID]: null } } })
    if (key) await sdk.client.auth.set({ providerID, auth: { type: "api", key } })
    else await sdk.client.auth.remove({ providerID })
    // An empty `env` keeps the catalog's provider of this id from lending the key in its environment variable.
    const entry = disabled.includes(providerID) && !hadEntry ? { env: [], ...config } : config
    await sync.updateConfig({
      provider: { [providerID]: entry },
      disabled_providers: disabled.filter((id) => id !== providerID),
      ...(enabled && { enabled_providers: [...new Set([...enabled, providerID])] })
    })
    for (const modelID of Object.keys(config.models)) models.setVisibility({ providerID, modelID }, true)
  }
}

/** Changes a custom provider in place. At no time are the old credentials stored together with a new origin. */
export function useSaveEditedProvider(previous: EditedProvider) {
  const serverSDK = useServerSDK()
  const serverSync = useServerSync()
  const models = useModels()

  return async (input: SaveInput) => {
    const { client } = serverSDK()
    const sync = serverSync()
    const { providerID, key, config } = input
    const changesOrigin = !keepsCredentials(previous, config.options.baseURL)
    // A stored key would take precedence over the environment variable.
    if (changesOrigin || (config.env && config.env[0] !== previous.env)) await client.auth.remove({ providerID })
    if (changesOrigin)
      await client.global.config.update({ config: { provider: { [providerID]: credentialRemovalPatch(previous) } } })
    await sync.updateConfig({ provider: { [providerID]: editPatch(previous, input) } })
    if (key) await client.auth.set({ providerID, auth: { type: "api", key } })
    // Servers other than ours read the keys of an open folder only once.
    if (key || config.env?.[0] !== previous.env) await client.global.dispose()
    const addedModelIDs = Object.keys(config.models).filter((id) => !Object.hasOwn(previous.models, id))
    for (const modelID of addedModelIDs) models.setVisibility({ providerID, modelID }, true)
  }
}
