// The provider "quorvel": the gateway's models, called with the account of the signed-in user.

import { withoutAbsent } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import type { GatewayModel } from "#desktop/cloud/gateway/models.ts"
import { finalAnswer } from "#desktop/cloud/gateway/refusal.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { endpoint } from "#desktop/cloud/settings.ts"
import { createCatalog } from "#desktop/plugin/provider/catalog.ts"
import { createReopener, type Project } from "#desktop/plugin/provider/reopen.ts"

export type ProviderEntry = NonNullable<ConfigInfo["provider"]>[string]
type ModelEntry = NonNullable<ProviderEntry["models"]>[string]

interface Turn {
  sessionID: string
  turnID: string
}

/** Created once for all projects of a server. The returned function returns undefined while there are no models. */
export function gatewayProvider(client: QuorvelClient, gateway: string) {
  const catalog = createCatalog(client, gateway)
  const trackProject = createReopener(async () => (await catalog()) !== undefined)
  const addTurnHeaders = createTurnHeaders()
  const fetch: typeof globalThis.fetch = (input, init) =>
    client
      .modelFetch(gateway, input, { ...init, headers: addTurnHeaders(new Headers(init?.headers)) })
      .then(explainRefusedToken, toFinalAnswer)

  return async (project: Project): Promise<ProviderEntry | undefined> => {
    const models = await catalog()
    trackProject(project, models !== undefined)
    if (!models?.length) return undefined
    return {
      name: "Quorvel",
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL: endpoint(gateway), fetch, loadQuorvelModelPrices: () => client.modelPrices(gateway) },
      models: Object.fromEntries(models.map((model) => [model.id, modelEntry(model)]))
    }
  }
}

/**
 * Turns the client's errors into final answers, so that the user sees their text. For other errors, the server would
 * suggest provider settings, which this provider doesn't have.
 */
function toFinalAnswer(error: unknown) {
  if (error instanceof QuorvelError) return finalAnswer(error.message)
  throw error
}

/** The user has no API key that they could correct. */
function explainRefusedToken(response: Response) {
  if (response.status !== 401) return response
  discardBody(response)
  return finalAnswer(messageText("cloud.signInEnded"))
}

function modelEntry({ id, name, limit, visionLimit, pricing, inputModalities = [] }: GatewayModel): ModelEntry {
  const seesPictures = inputModalities.includes("image")
  // The plan outlives promotions, so it contains the regular price. Model pickers request the current one.
  const multiplier = pricing && (("list" in pricing ? pricing.list : undefined) ?? pricing.multiplier)
  return {
    name,
    attachment: seesPictures,
    modalities: { input: seesPictures ? ["text", "image"] : ["text"], output: ["text"] },
    ...(limit && { limit }),
    options: { quorvelPlan: withoutAbsent({ mode: id, multiplier, visionLimit }) }
  }
}

/**
 * Returns a function that tells the gateway which turn pays for a model call. A subagent has a session of its own, but
 * its costs belong to the turn that has started it.
 */
function createTurnHeaders() {
  /** The latest turn of each session, and the turn that pays for it. */
  const latest = new Map<string, { turnID: string; payer: Turn }>()

  function payerOf(turn: Turn, parentID: string | null) {
    const known = latest.get(turn.sessionID)
    if (known?.turnID === turn.turnID) return known.payer
    const payer = (parentID && latest.get(parentID)?.payer) || turn
    latest.set(turn.sessionID, { turnID: turn.turnID, payer })
    return payer
  }

  return (headers: Headers) => {
    const sessionID = headers.get("x-session-id")
    const turnID = headers.get("X-Quorvel-Turn-ID")
    if (!sessionID || !turnID) return headers
    const payer = payerOf({ sessionID, turnID }, headers.get("x-parent-session-id"))
    headers.set("X-Quorvel-Session-ID", payer.sessionID)
    headers.set("X-Quorvel-Turn-ID", payer.turnID)
    return headers
  }
}
