// OpenAI through the Responses API, over HTTP or a WebSocket, or through Chat Completions.

import { createFacade, type FacadeSettings, type MakeModel, patchOf } from "#server/llm/facade/settings.ts"
import type { ModelRoute, RoutePatch } from "#server/llm/model.ts"
import { openAIProviderOptions } from "#server/llm/protocol/openai-options.ts"
import { openAIOwnChat } from "#server/llm/protocol/openai-own-chat.ts"
import { openAIResponses, openAIResponsesWebSocket } from "#server/llm/protocol/openai-responses.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents as framing } from "#server/llm/transport/server-sent-events.ts"
import { webSocketJson } from "#server/llm/transport/web-socket.ts"

const endpoint = { baseURL: "https://api.openai.com/v1" }
const responsesRoute = Route.make({ id: "openai-responses", protocol: openAIResponses, endpoint, framing })
const chatRoute = Route.make({ id: "openai-chat", protocol: openAIOwnChat, endpoint, framing })
const socketRoute = Route.make({
  id: "openai-responses-websocket",
  protocol: openAIResponsesWebSocket,
  endpoint,
  transport: webSocketJson
})

export const openAI = createFacade("openai", (settings: FacadeSettings) => {
  const patch = patchOf(settings, Auth.bearer)
  const responses = modelsOn(responsesRoute, patch, { isTerse: true })
  return {
    model: responses,
    responses,
    responsesWebSocket: modelsOn(socketRoute, patch, { isTerse: true }),
    chat: modelsOn(chatRoute, patch)
  }
})

/** Makes OpenAI models for any provider that serves them. Settings take precedence over the model's defaults. */
export function modelsOn(route: ModelRoute, patch: RoutePatch, { isTerse = false } = {}): MakeModel {
  return (id) =>
    route
      .with({ providerOptions: gpt5Defaults(id.toLowerCase(), isTerse) })
      .with(patch)
      .model({ id })
}

function gpt5Defaults(id: string, isTerse: boolean) {
  if (!id.includes("gpt-5") || /gpt-5-(chat|pro)/.test(id)) return undefined
  return openAIProviderOptions({
    reasoningEffort: "medium",
    reasoningSummary: "auto",
    include: ["reasoning.encrypted_content"],
    ...(isTerse && id.includes("gpt-5.") && !/codex|-chat/.test(id) && { textVerbosity: "low" })
  })
}
