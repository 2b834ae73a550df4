import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useModels } from "#renderer/state/model/models.ts"
import { useServerSync } from "#renderer/sync/mirror/context.tsx"
import { useServerSDK } from "#renderer/sync/server/context.ts"
import type { SaveInput } from "./validate.ts"

/** Stores a custom provider on the server. What an earlier provider of that id had never reaches the new address. */
export function useSaveCustomProvider() {
  const [serverSDK, serverSync, models, { t }] = [useServerSDK(), useServerSync(), useModels(), useLanguage()]

  return async ({ providerID, key, config }: SaveInput) => {
    const [sdk, sync] = [serverSDK(), serverSync()]
    if ((await sdk.protocol) !== "v1") throw new Error(t("provider.custom.unavailable"))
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
