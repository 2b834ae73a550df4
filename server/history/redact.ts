// Removes secrets from the errors of providers, which may quote the request with its API key. No key may reach the
// history, a client or the log.

import { withoutSecrets } from "#server/llm/secrets.ts"

/** Some gateways answer with a whole HTML page. */
const maxLength = 4000

/** Masks secrets in the text of an error, and shortens it. */
export function redact(text: string) {
  let redacted = text
  try {
    redacted = JSON.stringify(withoutSecrets(JSON.parse(text)))
  } catch {
    // The text isn't JSON.
  }
  return secretPatterns
    .reduce((rest, secret) => rest.replace(secret, "$1***"), redacted)
    .slice(0, maxLength)
    .toWellFormed()
}

const opaque = String.raw`(?=[^\s"'&]*\d)(?=[^\s"'&]*[a-z])[^\s"'&,;)]{4,}`
const secretPatterns = [
  new RegExp(String.raw`\b((?:bearer|basic)\s+)${opaque}`, "gi"),
  // "Incorrect API key provided: sk-12ab", "?key=12ab", "token '12ab' is not valid"
  new RegExp(
    String.raw`((?:key|token|secret|password|credentials)\b[^\w\n]*(?:(?:provided|given|is|was)\b[^\w\n]*)?)${opaque}`,
    "gi"
  )
]
