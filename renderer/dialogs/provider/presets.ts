// The services that most users have. They can be connected without a catalog.

import { parseBaseURL } from "#common/provider/provider-address.ts"

export interface Preset {
  /** Same id as in the catalog. */
  id: string
  name: string
  baseURL: string
  /** Where the user gets a key. Undefined for a service on the user's own computer, which needs none. */
  keysURL?: string
  /** Other names under which users search for it. */
  aliases?: string
  /** The client package, if the OpenAI-compatible one doesn't work. */
  npm?: string
}

export const presets: readonly Preset[] = [
  {
    id: "deepseek",
    name: "DeepSeek",
    aliases: "深度求索",
    baseURL: "https://api.deepseek.com/v1",
    keysURL: "https://platform.deepseek.com/api_keys"
  },
  {
    id: "alibaba-cn",
    name: "Qwen",
    aliases: "通义千问 通義千問 阿里云百炼",
    baseURL: "https://dashscope.aliyuncs.com/compatible-mode/v1",
    keysURL: "https://bailian.console.aliyun.com/"
  },
  {
    id: "moonshotai-cn",
    name: "Kimi",
    aliases: "月之暗面",
    baseURL: "https://api.moonshot.cn/v1",
    keysURL: "https://platform.moonshot.cn/console/api-keys"
  },
  {
    id: "zhipuai",
    name: "GLM",
    aliases: "智谱 智譜",
    baseURL: "https://open.bigmodel.cn/api/paas/v4",
    keysURL: "https://open.bigmodel.cn/usercenter/apikeys"
  },
  {
    id: "siliconflow-cn",
    name: "SiliconFlow",
    aliases: "硅基流动 矽基流動",
    baseURL: "https://api.siliconflow.cn/v1",
    keysURL: "https://cloud.siliconflow.cn/account/ak"
  },
  {
    id: "openrouter",
    name: "OpenRouter",
    baseURL: "https://openrouter.ai/api/v1",
    keysURL: "https://openrouter.ai/keys"
  },
  {
    id: "openai",
    name: "OpenAI",
    aliases: "ChatGPT",
    // Its newer models refuse the "max_tokens" that the compatible client sends.
    npm: "@ai-sdk/openai",
    baseURL: "https://api.openai.com/v1",
    keysURL: "https://platform.openai.com/api-keys"
  },
  { id: "ollama", name: "Ollama", baseURL: "http://127.0.0.1:11434/v1" },
  { id: "lmstudio", name: "LM Studio", baseURL: "http://127.0.0.1:1234/v1" }
]

export const presetOf = (id: string) => presets.find((preset) => preset.id === id)

export function presetAt(baseURL: string) {
  const address = parseBaseURL(baseURL)?.href.replace(/\/$/, "")
  return presets.find((preset) => preset.baseURL === address)
}

export const needsKey = (preset: Preset | undefined) => preset?.keysURL !== undefined
