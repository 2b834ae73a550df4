import {
  type EditedProvider,
  editPatch,
  keepsCredentials,
  withoutCredentials
} from "#renderer/dialogs/provider/custom/edit.ts"
import type { SaveInput } from "#renderer/dialogs/provider/custom/validate.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useModels } from "#renderer/state/model/models.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** Stores a custom provider on the server. What an earlier provider of that id had never reaches the new address. */
export function useSaveCustomProvider() {
  const [serverSDK, serverSync, models, { t }] = [useServerSDK(), useServerSync(), useModels(), useLanguage()]

  return async ({ providerID, key, config }: SaveInput) => {
    const [sdk, sync] = [serverSDK(), serverSync()]
    if (sdk.protocolKind() === "v2") throw new Error(t("provider.custom.unavailable"))
    // The lists are written whole, and the file may have been edited since the page read it.
    const { data: present } = await sdk.client.global.config.get()
    const { disabled_providers: disabled = [], enabled_providers: enabled } = present
    const hadEntry = Object.hasOwn(present.provider ?? {}, providerID)

    // The server merges deeply: the old entry's headers would stay.
    if (hadEntry) await sdk.client.global.config.update({ config: { provider: { [providerID]: null } } })
    if (key) await sdk.client.auth.set({ providerID, auth: { type: "api", key } })
    else await sdk.client.auth.remove({ providerID })
    // A catalogue's provider would lend the key from its environment variable.
    const entry = disabled.includes(providerID) && !hadEntry ? { env: [], ...config } : config
    await sync.updateConfig({
      provider: { [providerID]: entry },
      disabled_providers: disabled.filter((id) => id !== providerID),
      ...(enabled && { enabled_providers: [...new Set([...enabled, providerID])] })
    })
    for (const modelID of Object.keys(config.models)) models.setVisibility({ providerID, modelID }, true)
  }
}

/** Changes a custom provider in place. At no moment do the old credentials and a new origin stand together. */
export function useSaveEditedProvider(before: EditedProvider) {
  const [serverSDK, serverSync, models] = [useServerSDK(), useServerSync(), useModels()]

  return async (input: SaveInput) => {
    const [{ client }, sync, { providerID, key, config }] = [serverSDK(), serverSync(), input]
    const moves = !keepsCredentials(before, config.options.baseURL)
    // A stored key would hold over the environment variable.
    if (moves || (config.env && config.env[0] !== before.env)) await client.auth.remove({ providerID })
    if (moves) await client.global.config.update({ config: { provider: { [providerID]: withoutCredentials(before) } } })
    await sync.updateConfig({ provider: { [providerID]: editPatch(before, input) } })
    if (key) await client.auth.set({ providerID, auth: { type: "api", key } })
    // An open folder of another server than ours reads its keys once.
    if (key || config.env?.[0] !== before.env) await client.global.dispose()
    const added = Object.keys(config.models).filter((id) => !Object.hasOwn(before.models, id))
    for (const modelID of added) models.setVisibility({ providerID, modelID }, true)
  }
}
