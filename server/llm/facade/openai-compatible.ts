// Any server with an OpenAI-compatible Chat Completions API.

import { createFacade, type Facade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

export const compatibleChatRoute = Route.make({
  id: "openai-compatible-chat",
  protocol: openAIChat,
  endpoint: {},
  framing: serverSentEvents
})

export const openAICompatible = createFacade("openai-compatible", (settings: FacadeSettings) => {
  const route = compatibleChatRoute.with(patchOf(settings, Auth.bearer))
  return { model: (id: string) => route.model({ id }) }
})

function defineProfile(profile: { readonly provider: string; readonly baseURL: string }) {
  const configure = ({ baseURL = profile.baseURL, ...settings }: FacadeSettings): Facade<FacadeSettings, unknown> => ({
    ...openAICompatible.configure({ ...settings, baseURL, provider: profile.provider }),
    configure
  })
  return configure({})
}

/** Known providers with such an API. May be used by callers that have no catalogue of providers. */
export const profiles = {
  alibaba: defineProfile({ provider: "alibaba-cn", baseURL: "https://dashscope.aliyuncs.com/compatible-mode/v1" }),
  deepSeek: defineProfile({ provider: "deepseek", baseURL: "https://api.deepseek.com/v1" }),
  moonshot: defineProfile({ provider: "moonshotai-cn", baseURL: "https://api.moonshot.cn/v1" }),
  zhipu: defineProfile({ provider: "zhipuai", baseURL: "https://open.bigmodel.cn/api/paas/v4" })
}
