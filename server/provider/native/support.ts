// Decides which model calls our own client makes. The toolkit makes all others. This is a separate module, so that
// tests can replace it.

import type { AuthInfo } from "#common/records/auth.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import { isServedBy } from "#server/provider/package.ts"

export interface NativeTarget {
  readonly model: ProviderModel
  readonly provider: ProviderInfo
  /** The provider's stored credential. */
  readonly auth?: AuthInfo | undefined
}

export type NativeStatus =
  | { readonly type: "supported"; readonly apiKey: string; readonly baseURL?: string }
  | { readonly type: "unsupported"; readonly reason: string }

/** `fetch` is the provider's own fetch function. OAuth tokens are supported only if it exists, because it adds them. */
export function statusWithFetch(
  { model, provider, auth }: NativeTarget,
  fetch: typeof globalThis.fetch | undefined
): NativeStatus {
  if (!/^(openai$|anthropic$|kestrune)/.test(model.providerID)) {
    return unsupported("provider is not openai, kestrune, or anthropic")
  }
  if (!isServedBy(model, "openai", "compatible", "anthropic")) {
    return unsupported("provider package is not OpenAI, OpenAI-compatible, or Anthropic")
  }
  if (auth?.type === "oauth" && (provider.id !== "openai" || fetch === undefined)) {
    return unsupported("OAuth auth requires a provider fetch override")
  }
  const { apiKey: configuredKey, baseURL } = provider.options
  // "{env:NAME}" becomes an empty string if the variable is not set.
  const apiKey = (typeof configuredKey === "string" && configuredKey) || provider.key
  if (!apiKey) return unsupported("API key is not configured")
  return { type: "supported", apiKey, ...(typeof baseURL === "string" && { baseURL }) }
}

const unsupported = (reason: string): NativeStatus => ({ type: "unsupported", reason })
