// Providers repeat what they were sent. What was secret in a request must not come back in its errors.

import type { HttpContext } from "#server/llm/error.ts"
import type { StringRecord } from "#server/llm/request.ts"
import { isSensitiveName } from "#server/llm/sensitive-name.ts"
import type { HttpCall } from "#server/llm/transport/call.ts"

type Sent = Pick<HttpCall, "url" | "headers">

/** Replaces the secrets of a request, and whatever else has a secret's name, in a text that the provider sent. */
export function maskSecrets(text: string, call: Sent): string {
  let masked = text
  for (const secret of secretValues(call)) masked = masked.replaceAll(secret, mask)
  return maskPairs(
    masked.replace(jsonMember, (member, name: string) => (isSecret(name) ? `"${name}":"${mask}"` : member))
  )
}

export const maskHeaders = (headers: StringRecord, call: Sent): StringRecord =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, isSecretHeader(name) ? mask : maskSecrets(value, call)])
  )

/** A request as an error may tell of it. */
export const requestDetails = (call: Sent): HttpContext["request"] => ({
  method: "POST",
  url: maskSecrets(call.url, call),
  headers: maskHeaders(call.headers, call)
})

/** The longest first, since one can hold another. */
function secretValues({ url, headers }: Sent) {
  const values = new Set<string>()
  const add = (value: string) => {
    // Nothing so short is a secret, and it would turn up in the middle of words.
    if (value.length >= 4) values.add(value).add(encodeURIComponent(value))
  }
  for (const [name, given] of Object.entries(headers)) {
    if (!isSecretHeader(name)) continue
    // A key is often copied with a line end, which is not sent.
    const value = given.trim()
    add(value)
    add(/^\w+\s+(.+)$/.exec(value)?.[1] ?? "")
  }
  const { password = "", searchParams = [] } = URL.parse(url) ?? {}
  add(password)
  for (const [name, value] of searchParams) if (isSecret(name)) add(value)
  return [...values].toSorted((a, b) => b.length - a.length)
}

const mask = "***"
/** Some servers repeat the whole request, pictures and all: a choice at each character would overflow the stack. */
const jsonMember = /"([^"\\]{1,100})"\s*:\s*"[^"\\]*(?:\\.[^"\\]*)*"/g
const isSecret = (name: string) => isSensitiveName(name) || /key|^sig$/i.test(name)
const isSecretHeader = (name: string) => isSensitiveName(name) || /key$/i.test(name)

/** The value of a harmless pair can be an address with pairs of its own. */
const maskPairs = (text: string) =>
  text.replace(/[^&\s"]+/g, (word) => {
    if (!word.includes("=")) return word
    const secret = [...word.matchAll(/(?<![\w.-])([\w.-]+)=(?=.)/g)].find(([, name = ""]) => isSecret(name))
    return secret === undefined ? word : word.slice(0, secret.index) + secret[0] + mask
  })
