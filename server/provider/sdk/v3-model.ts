// Adapts models with the toolkit's previous interface (v3). In requests, only the format of files differs.

import type {
  LanguageModelV3CallOptions,
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  LanguageModelV4ToolResultOutput,
  SharedV4FileData
} from "@ai-sdk/provider"
import type { PackageModel } from "#server/provider/sdk/sdk.ts"

export function asV4Model(model: PackageModel): LanguageModelV4 {
  if (model.specificationVersion === "v4") return model
  const { specificationVersion, provider, modelId, supportedUrls } = model
  if (specificationVersion !== "v3") throw new Error(`The model interface "${specificationVersion}" is not supported`)
  return {
    specificationVersion: "v4",
    provider,
    modelId,
    supportedUrls,
    // In answers, only generated files differ, which are not used here.
    doGenerate: (options) => model.doGenerate(toV3Call(options)) as ReturnType<LanguageModelV4["doGenerate"]>,
    doStream: (options) => model.doStream(toV3Call(options)) as ReturnType<LanguageModelV4["doStream"]>
  }
}

const toV3Call = (options: LanguageModelV4CallOptions) =>
  ({ ...options, prompt: options.prompt.map(toV3Message) }) as LanguageModelV3CallOptions

function toV3Message(message: LanguageModelV4Message) {
  if (message.role === "system") return message
  const content = message.content.map((part) => {
    if (part.type === "file") return { ...part, data: contentOf(part.data) }
    return part.type === "tool-result" ? { ...part, output: toV3Output(part.output) } : part
  })
  return { ...message, content }
}

function toV3Output(output: LanguageModelV4ToolResultOutput) {
  if (output.type !== "content") return output
  const value = output.value.map((item) => {
    if (item.type !== "file") return item
    const kind = item.mediaType.startsWith("image/") ? "image" : "file"
    const data = contentOf(item.data)
    if (data instanceof URL) return { type: `${kind}-url`, url: data.href }
    return {
      ...item,
      type: `${kind}-data`,
      data: typeof data === "string" ? data : Buffer.from(data).toString("base64")
    }
  })
  return { ...output, value }
}

function contentOf(file: SharedV4FileData) {
  if (file.type === "data") return file.data
  if (file.type === "url") return file.url
  if (file.type === "text") return Buffer.from(file.text)
  throw new Error("This provider's package takes no references to files")
}
