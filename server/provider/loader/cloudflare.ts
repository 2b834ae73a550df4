// Cloudflare: Workers AI with its own models, and AI Gateway with those of other providers. If a base URL is
// configured, both are treated as ordinary providers.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { isRecord, type JsonRecord, parseJson, withoutAbsent } from "#common/json.ts"
import { credentialByType, firstText, type Loader, userAgent } from "#server/provider/loader/loader.ts"
import { fetchWithTimeouts } from "#server/provider/request/http.ts"
import { withStandardEvents } from "#server/provider/toolkit/standard-stream.ts"

export const workersAI: Loader = ({ options, credential, environment }) => {
  if (options["baseURL"]) return { autoload: false }
  const { api } = credentialByType(credential)
  const accountId = firstText(environment["CLOUDFLARE_ACCOUNT_ID"], api?.metadata?.["accountId"])
  if (accountId === undefined) {
    const missing = "CLOUDFLARE_ACCOUNT_ID is missing. Set this environment variable, then restart the app."
    return { autoload: false, missing }
  }
  const apiKey = firstText(options["apiKey"], environment["CLOUDFLARE_API_KEY"], api?.key)
  return {
    autoload: apiKey !== undefined,
    options: { apiKey, headers: { "User-Agent": userAgent("cloudflare-workers-ai") } },
    vars: { CLOUDFLARE_ACCOUNT_ID: accountId }
  }
}

export const aiGateway: Loader = ({ options, credential, environment }) => {
  if (options["baseURL"]) return { autoload: false }
  const { api } = credentialByType(credential)
  const accountId = firstText(environment["CLOUDFLARE_ACCOUNT_ID"], api?.metadata?.["accountId"])
  const gateway = firstText(environment["CLOUDFLARE_GATEWAY_ID"], api?.metadata?.["gatewayId"])
  if (accountId === undefined || gateway === undefined) {
    const names = [...(accountId ? [] : ["CLOUDFLARE_ACCOUNT_ID"]), ...(gateway ? [] : ["CLOUDFLARE_GATEWAY_ID"])]
    const missing = `${names.join(" and ")} missing. Set as environment variables, then restart the app.`
    return { autoload: false, missing }
  }
  const apiKey = firstText(environment["CLOUDFLARE_API_TOKEN"], environment["CF_AIG_TOKEN"], api?.key)
  if (apiKey === undefined) return { autoload: false, missing: noToken }
  return { autoload: true, getModel: (_, id) => gatewayModel({ accountId, gateway, apiKey }, id, options) }
}

const noToken =
  "CLOUDFLARE_API_TOKEN (or CF_AIG_TOKEN) is required for Cloudflare AI Gateway. Connect the provider in the settings, or set this environment variable."

type Gateway = Readonly<Record<"accountId" | "gateway" | "apiKey", string>>

async function gatewayModel(gateway: Gateway, id: string, options: JsonRecord): Promise<LanguageModelV4> {
  const createInnerModel = await innerModelFactory(id, gateway)
  if (createInnerModel === undefined) {
    const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible")
    return createOpenAICompatible({
      name: "cloudflare-ai-gateway",
      baseURL: `https://api.cloudflare.com/client/v4/accounts/${gateway.accountId}/ai/v1`,
      apiKey: gateway.apiKey,
      headers: { "cf-aig-gateway-id": gateway.gateway },
      includeUsage: true,
      fetch: withStandardEvents(fetchWithTimeouts(options))
    })(id)
  }
  const { createAiGateway } = await import("ai-gateway-provider")
  const throughGateway = createAiGateway({ ...gateway, options: gatewayOptions(options) })
  const { specificationVersion, provider, modelId, supportedUrls } = throughGateway(createInnerModel())
  // The library stores the state of a call in the inner model, so two calls on one model would swap their answers.
  return {
    specificationVersion,
    provider,
    modelId,
    supportedUrls,
    doGenerate: (call) => throughGateway(createInnerModel()).doGenerate(call),
    doStream: (call) => throughGateway(createInnerModel()).doStream(call)
  }
}

/**
 * Returns a function that creates the model behind the gateway, or undefined if Cloudflare's own API serves the model.
 */
async function innerModelFactory(id: string, { apiKey }: Gateway): Promise<(() => LanguageModelV4) | undefined> {
  const name = id.slice(id.indexOf("/") + 1)
  if (id.startsWith("openai/")) {
    const { createOpenAI } = await import("ai-gateway-provider/providers/openai")
    return () => createOpenAI()(name)
  }
  if (id.startsWith("anthropic/")) {
    const { createAnthropic } = await import("ai-gateway-provider/providers/anthropic")
    return () => createAnthropic()(name.replaceAll(".", "-"))
  }
  if (!/^(workers-ai|@cf)\//.test(id)) return undefined
  const { createUnified } = await import("ai-gateway-provider/providers/unified")
  return () => createUnified({ apiKey, includeUsage: true })(id)
}

const gatewayOptions = ({ metadata, headers, cacheTtl, cacheKey, skipCache, collectLog }: JsonRecord): object =>
  withoutAbsent({
    metadata: metadata ?? (isRecord(headers) ? parseJson(`${headers["cf-aig-metadata"]}`) : undefined),
    cacheTtl,
    cacheKey,
    skipCache,
    collectLog,
    headers: { "User-Agent": userAgent("cloudflare-ai-gateway") }
  })
