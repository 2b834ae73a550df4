// Recognises secrets, and masks them in error messages, because providers often repeat the request in these.

import type { HttpContext } from "#server/llm/error.ts"
import type { StringRecord } from "#server/llm/request.ts"
import type { HttpCall } from "#server/llm/transport/call.ts"

type RequestHead = Pick<HttpCall, "url" | "headers">

/** Masks the request's secrets, and all values whose name sounds like a secret, in a text from the provider. */
export function maskSecrets(text: string, call: RequestHead): string {
  let masked = text
  for (const secret of secretValues(call)) masked = masked.replaceAll(secret, mask)
  return maskPairs(
    masked.replace(jsonMember, (member, name: string) => (isSecret(name) ? `"${name}":"${mask}"` : member))
  )
}

export const maskHeaders = (headers: StringRecord, call: RequestHead): StringRecord =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, isSecretHeader(name) ? mask : maskSecrets(value, call)])
  )

/** The request's details for an error, with secrets masked. */
export const requestDetails = (call: RequestHead): HttpContext["request"] => ({
  method: "POST",
  url: maskSecrets(call.url, call),
  headers: maskHeaders(call.headers, call)
})

/** Sorted by length, longest first, because one secret can contain another. */
function secretValues({ url, headers }: RequestHead) {
  const values = new Set<string>()
  const add = (value: string) => {
    // Shorter values are hardly secrets, and could match parts of words.
    if (value.length >= 4) values.add(value).add(encodeURIComponent(value))
  }
  for (const [name, rawValue] of Object.entries(headers)) {
    if (!isSecretHeader(name)) continue
    // Copied keys often end with a newline, which is not sent.
    const value = rawValue.trim()
    add(value)
    add(/^\w+\s+(.+)$/.exec(value)?.[1] ?? "")
  }
  const { password = "", searchParams = [] } = URL.parse(url) ?? {}
  add(password)
  for (const [name, value] of searchParams) if (isSecret(name)) add(value)
  return [...values].toSorted((a, b) => b.length - a.length)
}

const mask = "***"
/**
 * Unrolled, without alternation: some servers repeat the whole request with its pictures, and backtracking over
 * megabytes would overflow the stack.
 */
const jsonMember = /"([^"\\]{1,100})"\s*:\s*"[^"\\]*(?:\\.[^"\\]*)*"/g
const isSecret = (name: string) => isSensitiveName(name) || /key|^sig$/i.test(name)
const isSecretHeader = (name: string) => isSensitiveName(name) || /key$/i.test(name)

/** Masks `name=value` pairs with a secret name, also within the URL that is another pair's value. */
const maskPairs = (text: string) =>
  // Splits the text, because a pattern for whole words can overflow the stack too when a picture is one of them.
  text
    .split(/([&\s"])/)
    .map((word) => {
      if (!word.includes("=")) return word
      const secret = [...word.matchAll(/(?<![\w.-])([\w.-]+)=(?=.)/g)].find(([, name = ""]) => isSecret(name))
      return secret === undefined ? word : word.slice(0, secret.index) + secret[0] + mask
    })
    .join("")

/** Names of headers, options and fields that hold secrets. "token" is one, "maxTokens" is not. */
const sensitivePattern =
  /api[-_]?key|-key$|(?:access|private|secret|signing|subscription)[-_]?key|auth(?!ors?\b)|token(?!s|iz)|secret|passw|credential|cookie|signature/i

export const isSensitiveName = (name: string) => sensitivePattern.test(name)

/** Returns a deep copy without the members whose name sounds like a secret. */
export function withoutSecrets<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutSecrets) as T
  if (typeof value !== "object" || value === null) return value
  const publicMembers = Object.entries(value).filter(([name]) => !isSensitiveName(name))
  return Object.fromEntries(publicMembers.map(([name, member]) => [name, withoutSecrets(member)])) as T
}
