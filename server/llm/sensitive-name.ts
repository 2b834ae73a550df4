// Recognises names of headers, options and fields that hold secrets. "token" is one, "maxTokens" is not.

const sensitive =
  /api[-_]?key|-key$|(?:access|private|secret|signing|subscription)[-_]?key|auth(?!ors?\b)|token(?!s|iz)|secret|passw|credential|cookie|signature/i

export const isSensitiveName = (name: string) => sensitive.test(name)

/** Returns a deep copy without the members whose name sounds like a secret. */
export function withoutSecrets<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutSecrets) as T
  if (typeof value !== "object" || value === null) return value
  const open = Object.entries(value).filter(([name]) => !isSensitiveName(name))
  return Object.fromEntries(open.map(([name, member]) => [name, withoutSecrets(member)])) as T
}
