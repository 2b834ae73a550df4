import { expect, test } from "vitest"
import { readFacts } from "#server/provider/list/listed.ts"

test.each([
  [
    "DeepSeek",
    { context_window: 1_048_576, input_modalities: ["text", "image"] },
    { context: 1_048_576, readsImages: true }
  ],
  [
    "Kimi",
    { context_length: 262_144, supports_image_in: false, supports_video_in: true },
    { context: 262_144, readsImages: false }
  ],
  ["vLLM", { max_model_len: 65_536, owned_by: "vllm", permission: [{ id: "p" }] }, { context: 65_536 }],
  [
    "OpenRouter, where the provider offers less than the model can do",
    {
      context_length: 204_800,
      architecture: { input_modalities: ["text"], output_modalities: ["text", "image"] },
      top_provider: { context_length: 131_072, max_completion_tokens: 65_536 },
      default_parameters: { max_tokens: 4096 },
      supported_parameters: ["max_tokens", "temperature"]
    },
    { context: 131_072, output: 65_536, readsImages: false, usesTools: false }
  ],
  [
    "Claude",
    { max_input_tokens: 1_000_000, max_tokens: 128_000, capabilities: { image_input: { supported: true }, batch: {} } },
    { context: 1_000_000, output: 128_000, readsImages: true }
  ],
  [
    "Mistral",
    { max_context_length: 131_072, capabilities: { vision: true, function_calling: false } },
    { context: 131_072, readsImages: true, usesTools: false }
  ],
  [
    "llama-server",
    { owned_by: "llamacpp", context_length: 8192, meta: { n_ctx: 16_384, n_ctx_train: 40_960 } },
    { context: 16_384 }
  ],
  ["llama-server before it loads the model", { owned_by: "llamacpp", context_length: 40_960 }, {}],
  [
    "a service with its own words",
    { max_model_len: 32_768, capabilities: ["chat", "function_call"], input_modalities: ["TEXT", "IMAGE"] },
    { context: 32_768 }
  ],
  [
    "lengths that are unknown or unlimited",
    { context_length: 0, max_model_len: -1, top_provider: { context_length: null, max_completion_tokens: null } },
    {}
  ]
])("%s", (_, item, facts) => expect(readFacts(item)).toEqual(facts))
