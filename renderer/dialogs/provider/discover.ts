// Has the agent server ask a service for its models, and explains failures in the user's language.

import { parseKeyField, publicCatalog } from "#common/provider/provider-address.ts"
import type { DiscoveryFailure, DiscoveryInput } from "#common/records/model-discovery.ts"
import { presetAt } from "#renderer/dialogs/provider/presets.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

export interface Problem {
  text: string
  /** The remedy that is offered to the user. */
  hint?: string | undefined
}

/** "unasked" means that the agent server couldn't ask: it isn't reached, or doesn't know the request. */
type Failure = DiscoveryFailure | { error: "unasked" }

export async function discoverModels({ client }: ServerSDK, input: DiscoveryInput, signal: AbortSignal) {
  try {
    return (await client.provider.models({ input }, { signal })).data
  } catch (error) {
    if (!signal.aborted) console.warn("The server could not ask for the models", error)
    return { error: "unasked" } satisfies Failure
  }
}

/** Whether the request contains credentials. A public catalog is asked without any. */
export function carriesCredentials({ baseURL, apiKey, headers }: DiscoveryInput) {
  return !publicCatalog(baseURL) && (parseKeyField(apiKey).key !== undefined || Object.keys(headers).length > 0)
}

/** Whether the credentials were rejected. An unknown service may refuse the list to a key that it accepts for chats. */
export const rejectsCredentials = (failure: Failure, input: DiscoveryInput) =>
  failure.error === "http" &&
  carriesCredentials(input) &&
  (failure.status === 401 || (failure.status === 403 && presetAt(input.baseURL) !== undefined))

export function describeFailure(failure: Failure, input: DiscoveryInput, t: Translator["t"]) {
  if (failure.error !== "http") return t(`provider.custom.discovery.${failure.error}`)
  const { status } = failure
  if (status === 401 || status === 403) {
    return t(`provider.custom.discovery.${carriesCredentials(input) ? "unauthorized" : "requiresCredentials"}`, {
      status
    })
  }
  if (status === 404) return t("provider.custom.discovery.notFound")
  return t(`provider.custom.discovery.${status >= 500 ? "down" : "http"}`, { status })
}
