// Derives a service's default name and id from its address.

import { parseBaseURL } from "#common/provider/provider-address.ts"

/** Also returns a name for an invalid address, so that the form shows one error and not three. */
export function deriveNameAndID(baseURL: string, isTaken: (id: string) => boolean) {
  const host = parseBaseURL(baseURL)?.host ?? ""
  const id = host.replace(/^(api|www)\./, "").replace(/[^a-z0-9]+/g, "-")
  // Taken from the typed text, as the parsed address spells Chinese letters as "xn--…".
  const name = host && /^\s*https?:[/\\]*([^/\\?#]+)/i.exec(baseURL)?.[1]
  return { name: name?.trim() || "custom", id: freeID(id.replace(/^-|-$/g, "").slice(0, 60) || "custom", isTaken) }
}

export function freeID(wanted: string, isTaken: (id: string) => boolean) {
  let id = wanted
  for (let number = 2; isTaken(id); number++) id = `${wanted}-${number}`
  return id
}
