// Providers repeat what they were sent. What was secret in a request must not come back in its errors.

import { isSensitiveName } from "#server/llm/sensitive-name.ts"
import { type HttpCall } from "#server/llm/transport/transport.ts"

/** Replaces the secrets of a request, and whatever else has a secret's name, in a text that the provider sent. */
export const maskSecrets = (text: string, call: Pick<HttpCall, "url" | "headers">): string => {
  let masked = text
  for (const secret of secretValues(call)) masked = masked.replaceAll(secret, mask)
  return masked
    .replace(jsonMember, (member, name: string) => (isSecret(name) ? `"${name}":"${mask}"` : member))
    .replace(queryPair, (pair, name: string) => (isSecret(name) ? `${name}=${mask}` : pair))
}

const mask = "***"
const jsonMember = /"([^"\\]+)"\s*:\s*"(?:[^"\\]|\\.)*"/g
const queryPair = /([\w.-]+)=[^&\s"]+/g
const isSecret = (name: string) => isSensitiveName(name) || /key|^sig$/i.test(name)

const secretValues = ({ url, headers }: Pick<HttpCall, "url" | "headers">) => {
  const values = new Set<string>()
  const add = (value: string) => {
    // Nothing so short is a secret, and it would turn up in the middle of words.
    if (value.length >= 4) values.add(value).add(encodeURIComponent(value))
  }
  for (const [name, value] of Object.entries(headers)) {
    if (!isSensitiveName(name)) continue
    add(value)
    add(/^\w+\s+(.+)$/.exec(value)?.[1] ?? "")
  }
  for (const [name, value] of new URL(url).searchParams) if (isSecret(name)) add(value)
  return [...values].toSorted((a, b) => b.length - a.length)
}
