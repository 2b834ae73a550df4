import type { ModelRef } from "#common/message.ts"

/** "provider/model"; a model's own name may hold further slashes. */
export function parseModel(text: string): ModelRef {
  const [providerID = "", ...rest] = text.split("/")
  return { providerID, modelID: rest.join("/") }
}
