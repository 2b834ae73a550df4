import type { ModelRef } from "#common/records/message.ts"

/** Parses "provider/model". The name of the model may contain further slashes. */
export function parseModel(text: string): ModelRef {
  const [providerID = "", ...rest] = text.split("/")
  return { providerID, modelID: rest.join("/") }
}
