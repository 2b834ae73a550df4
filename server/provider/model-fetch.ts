import { fetchWithTimeouts } from "#server/provider/http.ts"
import { throughOllama } from "#server/provider/ollama/ollama.ts"

type Options = Parameters<typeof fetchWithTimeouts>[0]

/** Returns the fetch function for all requests to a provider's models. `options` are the provider's settings. */
export const modelFetch = (options: object) => throughOllama(fetchWithTimeouts(options as Options))
