import { throughOllama } from "#server/provider/ollama/ollama.ts"
import { withCorrections } from "#server/provider/request/corrected-request.ts"
import { fetchOverride, fetchWithTimeouts } from "#server/provider/request/http.ts"

type Options = Parameters<typeof fetchWithTimeouts>[0]

/** Returns the fetch function for all requests to a provider's models. `options` are the provider's settings. */
export function modelFetch(options: object) {
  const send = fetchWithTimeouts(options as Options)
  // The gateway of a plugin may charge for refused requests too, so only the user repeats them.
  return throughOllama(fetchOverride(options) === undefined ? withCorrections(send) : send)
}
