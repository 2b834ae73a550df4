// Provider packages look for a missing key among the environment variables, and some in the sign-ins of this computer to
// Google, AWS or Vercel. What they find is meant for their own service, but they would send it to any address.

import { optionalText, recordOf } from "#common/json.ts"
import { isAuthorizationHeader } from "#common/provider/provider-address.ts"
import { isOwnAddress, packageOf } from "#server/provider/package.ts"

/** With any key, the package looks for no other. This one is removed from each request. */
const placeholder = "<no key>"

/** Returns the settings with a placeholder if the package would send a key that it finds to the wrong address. */
export function withKeyPlaceholder(npm: string, settings: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const { apiKey } = settings
  if (isOwnAddress(npm, optionalText(settings["baseURL"]))) {
    const hasKeyInHeader = Object.keys(recordOf(settings["headers"])).some(isAuthorizationHeader)
    // Some packages refuse to work without a key, even if a header holds it.
    return hasKeyInHeader ? { ...settings, apiKey: apiKey ?? "" } : settings
  }
  const { credentials = [] } = packageOf({ api: { id: "", url: "", npm } })
  if (credentials.some((name) => settings[name] !== undefined)) return { ...settings, apiKey: apiKey ?? "" }
  const key = apiKey || placeholder
  // Claude on Vertex AI takes no key, but a function that fetches a token.
  return { ...settings, apiKey: key, generateAuthToken: async () => key }
}

export const withoutKeyPlaceholder =
  (send: typeof fetch): typeof fetch =>
  (input, init) => {
    const headers = [...new Headers(init?.headers)].filter(([, value]) => !value.includes(placeholder))
    return send(input, { ...init, headers: Object.fromEntries(headers) })
  }
