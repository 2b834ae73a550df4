// Google Vertex AI: project and location determine the URL, and the computer's Google account provides the token.

import { Effect } from "effect"
import { type JsonRecord, optionalText } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { googleAccount } from "#server/llm/transport/google-token.ts"
import { firstText, type Loader } from "#server/provider/loader/loader.ts"
import { isOwnAddress, isServedBy, Package } from "#server/provider/package.ts"
import { fetchOverride } from "#server/provider/request/http.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

export const vertex: Loader = ({ options, environment }) => {
  const setting = (name: string, variables: string) =>
    firstText(options[name], ...variables.split(" ").map((variable) => environment[variable]))
  const project = setting("project", "GOOGLE_VERTEX_PROJECT GOOGLE_CLOUD_PROJECT GCP_PROJECT GCLOUD_PROJECT")
  const location = setting("location", "GOOGLE_VERTEX_LOCATION GOOGLE_CLOUD_LOCATION VERTEX_LOCATION") ?? "us-central1"
  if (project === undefined) return { autoload: false }

  const host = googleVertexEndpoint(location)
  const accessToken = googleAccount()
  const optionsFor = (options: JsonRecord, model: ProviderModel) => {
    // Google's own packages fetch the token themselves.
    if (isServedBy(model, "compatible")) {
      if (!isOwnAddress(Package.vertex.npm, optionalText(options["baseURL"]))) return options
      return { ...options, fetch: withAccessToken(fetchOverride(options) ?? fetchWithoutTimeout, accessToken) }
    }
    if (!isServedBy(model, "vertexAnthropic") || !isMultiRegion(location)) return options
    const baseURL = `https://${host}/v1/projects/${project}/locations/${location}/publishers/anthropic/models`
    return { baseURL, ...options }
  }
  return {
    autoload: true,
    options: { project, location },
    optionsFor,
    vars: { GOOGLE_VERTEX_PROJECT: project, GOOGLE_VERTEX_LOCATION: location, GOOGLE_VERTEX_ENDPOINT: host },
    getModel: (sdk, id) => sdk.languageModel(id.trim())
  }
}

function googleVertexEndpoint(location: string) {
  if (location === "global") return "aiplatform.googleapis.com"
  return isMultiRegion(location) ? `aiplatform.${location}.rep.googleapis.com` : `${location}-aiplatform.googleapis.com`
}

const isMultiRegion = (location: string) => location === "eu" || location === "us"

const withAccessToken =
  (send: typeof fetch, accessToken: ReturnType<typeof googleAccount>): typeof fetch =>
  async (url, init) => {
    const headers = new Headers(init?.headers)
    headers.set("authorization", `Bearer ${await Effect.runPromise(accessToken)}`)
    return send(url, { ...init, headers: Object.fromEntries(headers) })
  }
