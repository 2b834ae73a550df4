// What a service is called until the user gives it another name.

import { parseBaseURL } from "#common/model-discovery.ts"

/** An address that can't be read yet gives a name too: there is one error then, not three. */
export function describeAddress(baseURL: string, isTaken: (id: string) => boolean) {
  const host = parseBaseURL(baseURL)?.host ?? ""
  const id = host.replace(/^(api|www)\./, "").replace(/[^a-z0-9]+/g, "-")
  // As it was typed: the parsed one spells Chinese letters as "xn--…".
  const name = host && /^\s*https?:[/\\]*([^/\\?#]+)/i.exec(baseURL)?.[1]
  return { name: name?.trim() || "custom", id: freeID(id.replace(/^-|-$/g, "").slice(0, 60) || "custom", isTaken) }
}

export function freeID(wanted: string, isTaken: (id: string) => boolean) {
  let id = wanted
  for (let number = 2; isTaken(id); number++) id = `${wanted}-${number}`
  return id
}
