// Ollama and llama-server say more about their models than their lists do.

import { type JsonRecord, recordOf } from "#common/json.ts"
import { type ListedModel, readFacts } from "#server/provider/list/listed.ts"
import { contextLengthOf, usualPort } from "#server/provider/ollama/ollama.ts"

interface SelfHosted {
  /** The address of its list of models. */
  readonly listURL: URL
  /** The owners of the models, as listed. */
  readonly owners: ReadonlySet<unknown>
  readonly ask: (url: string, init: RequestInit) => Promise<Response>
}

/** Adds what the server says about each model. Other services are not asked. */
export async function askSelfHosted(
  models: readonly ListedModel[],
  { listURL, owners, ask }: SelfHosted
): Promise<readonly ListedModel[]> {
  const server = listURL.origin + listURL.pathname.replace(/(\/v1)?\/models$/, "")
  const read = async (path: string, request?: JsonRecord) => {
    const response = await ask(server + path, request ? { method: "POST", body: JSON.stringify(request) } : {})
    return response.ok ? recordOf(await response.json()) : {}
  }

  // The owner of all models from Ollama's own library.
  const isOllama = owners.has("library") || listURL.port === usualPort
  if (isOllama) {
    const loaded = await read("/api/ps").catch(() => ({}))
    const describe = async (model: ListedModel) => {
      const record = await read("/api/show", { model: model.id })
      // The length that requests ask for, which is often shorter than the model's own.
      const context = contextLengthOf(model.id, record, loaded)
      return { ...model, ...readFacts(record), ...(context !== undefined && { context }) }
    }
    return Promise.all(models.map((model) => describe(model).catch(() => model)))
  }
  // A llama-server with several models would load them to answer.
  if (!owners.has("llamacpp") || models.length !== 1) return models
  const facts = readFacts(await read("/props").catch(() => ({})))
  return models.map((model) => ({ ...facts, ...model }))
}
