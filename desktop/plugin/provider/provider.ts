// The provider "quorvel": the gateway's models, called in the name of the signed-in account.

import type { ConfigInfo } from "#common/config/config.ts"
import { withoutAbsent } from "#common/json.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import type { GatewayModel } from "#desktop/cloud/gateway/models.ts"
import { finalAnswer } from "#desktop/cloud/gateway/refusal.ts"
import { endpoint } from "#desktop/cloud/settings.ts"
import { createCatalog } from "#desktop/plugin/provider/catalog.ts"
import { createReopener, type Project } from "#desktop/plugin/provider/reopen.ts"
import { createTurnLabels } from "#desktop/plugin/provider/turns.ts"

export type ProviderEntry = NonNullable<ConfigInfo["provider"]>[string]
type ModelEntry = NonNullable<ProviderEntry["models"]>[string]

/** One for all the projects of a server. Its function answers nothing while there is no model to offer. */
export function gatewayProvider(client: QuorvelClient, gateway: string) {
  const catalog = createCatalog(client, gateway)
  const opened = createReopener(async () => (await catalog()) !== undefined)
  const label = createTurnLabels()
  const fetch: typeof globalThis.fetch = (input, init) =>
    client.modelFetch(gateway, input, { ...init, headers: label(new Headers(init?.headers)) }).catch(asAnswer)

  return async (project: Project): Promise<ProviderEntry | undefined> => {
    const models = await catalog()
    opened(project, models !== undefined)
    if (!models?.length) return undefined
    return {
      name: "Quorvel",
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL: endpoint(gateway), fetch, loadQuorvelModelPrices: () => client.modelPrices(gateway) },
      models: Object.fromEntries(models.map((model) => [model.id, modelEntry(model)]))
    }
  }
}

/** Shown in the cloud's own words. For a failure, the server would advise on provider settings that the user has not. */
function asAnswer(error: unknown) {
  if (error instanceof QuorvelError) return finalAnswer(error.message)
  throw error
}

function modelEntry({ id, name, limit, visionLimit, pricing, inputModalities = [] }: GatewayModel): ModelEntry {
  const seesPictures = inputModalities.includes("image")
  // The plan outlasts every promotion, so it holds the regular price; pickers ask for the current one.
  const multiplier = pricing && (("list" in pricing ? pricing.list : undefined) ?? pricing.multiplier)
  return {
    name,
    attachment: seesPictures,
    modalities: { input: seesPictures ? ["text", "image"] : ["text"], output: ["text"] },
    ...(limit && { limit }),
    options: { quorvelPlan: withoutAbsent({ mode: id, multiplier, visionLimit }) }
  }
}
