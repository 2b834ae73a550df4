// Asks a service for its models, and explains failures in the user's language.

import {
  type DiscoveryFailure,
  type DiscoveryInput,
  type DiscoveryResult,
  fetchCustomProviderModels,
  parseKeyField,
  publicCatalog
} from "#common/model-discovery.ts"
import { presetAt } from "#renderer/dialogs/provider/presets.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { Platform } from "#renderer/platform/platform.ts"

export interface Problem {
  text: string
  /** The remedy that is offered to the user. */
  hint?: string | undefined
}

/** Asks the main process first, as cross-origin rules don't apply to it. */
export async function discoverModels(platform: Platform, input: DiscoveryInput, signal: AbortSignal) {
  const isPublic = publicCatalog(input.baseURL) !== undefined
  const desktopResult = await platform
    .fetchCustomProviderModels?.(isPublic ? { baseURL: input.baseURL, apiKey: "", headers: {} } : input)
    .catch((error): DiscoveryResult => {
      console.warn("The main process could not ask for the models", error)
      return { error: "network" }
    })
  const isBlocked =
    desktopResult && "error" in desktopResult && (desktopResult.error === "network" || isRefusal(desktopResult))
  return desktopResult && !(isPublic && isBlocked)
    ? desktopResult
    : fetchCustomProviderModels(input, platform.fetch, signal)
}

/** Whether the request contains credentials. A public catalog is asked without any. */
export function carriesCredentials({ baseURL, apiKey, headers }: DiscoveryInput) {
  return !publicCatalog(baseURL) && (parseKeyField(apiKey).key !== undefined || Object.keys(headers).length > 0)
}

/** Whether the credentials were rejected. An unknown service may refuse the list to a key that it accepts for chats. */
export const rejectsCredentials = (failure: DiscoveryFailure, input: DiscoveryInput) =>
  failure.error === "http" &&
  carriesCredentials(input) &&
  (failure.status === 401 || (failure.status === 403 && presetAt(input.baseURL) !== undefined))

export function describeFailure(failure: DiscoveryFailure, input: DiscoveryInput, t: Translator["t"]) {
  if (failure.error !== "http") return t(`provider.custom.discovery.${failure.error}`)
  const { status } = failure
  if (isRefusal(failure)) {
    return t(`provider.custom.discovery.${carriesCredentials(input) ? "unauthorized" : "requiresCredentials"}`, {
      status
    })
  }
  if (status === 404) return t("provider.custom.discovery.notFound")
  return t(`provider.custom.discovery.${status >= 500 ? "down" : "http"}`, { status })
}

const isRefusal = (failure: DiscoveryFailure) => failure.error === "http" && [401, 403].includes(failure.status)
