// Providers with a plain Chat Completions API, which differ only in name and base URL.

import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import type { Facade, FacadeSettings } from "#server/llm/facade/settings.ts"

function defineProfile(profile: { readonly provider: string; readonly baseURL: string }) {
  const configure = ({ baseURL = profile.baseURL, ...settings }: FacadeSettings): Facade<FacadeSettings, unknown> => ({
    ...openAICompatible.configure({ ...settings, baseURL, provider: profile.provider }),
    configure
  })
  return configure({})
}

export const profiles = {
  alibaba: defineProfile({ provider: "alibaba-cn", baseURL: "https://dashscope.aliyuncs.com/compatible-mode/v1" }),
  deepSeek: defineProfile({ provider: "deepseek", baseURL: "https://api.deepseek.com/v1" }),
  moonshot: defineProfile({ provider: "moonshotai-cn", baseURL: "https://api.moonshot.cn/v1" }),
  zhipu: defineProfile({ provider: "zhipuai", baseURL: "https://open.bigmodel.cn/api/paas/v4" })
}
