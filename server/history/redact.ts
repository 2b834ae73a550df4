// Providers repeat what they were sent, keys and all. None of it may reach the history, a client or the log.

import { withoutSecrets } from "#server/llm/secrets.ts"

/** An error page can be as long as a book. */
const maxLength = 4000

/** What may be kept of a text that a provider sent with an error. */
export function redact(text: string) {
  let kept = text
  try {
    kept = JSON.stringify(withoutSecrets(JSON.parse(text)))
  } catch {
    // Not every error is told in JSON.
  }
  return secrets
    .reduce((rest, secret) => rest.replace(secret, "$1***"), kept)
    .slice(0, maxLength)
    .toWellFormed()
}

const opaque = String.raw`(?=[^\s"'&]*\d)(?=[^\s"'&]*[a-z])[^\s"'&,;)]{4,}`
const secrets = [
  new RegExp(String.raw`\b((?:bearer|basic)\s+)${opaque}`, "gi"),
  // "Incorrect API key provided: sk-12ab", "?key=12ab", "token '12ab' is not valid"
  new RegExp(
    String.raw`((?:key|token|secret|password|credentials)\b[^\w\n]*(?:(?:provided|given|is|was)\b[^\w\n]*)?)${opaque}`,
    "gi"
  )
]
