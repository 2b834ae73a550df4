// Names of headers, options and fields whose values are nobody else's business. "maxTokens" counts, "token" opens.

const sensitive =
  /api[-_]?key|-key$|(?:access|private|secret|signing|subscription)[-_]?key|auth(?!ors?\b)|token(?!s|iz)|secret|passw|credential|cookie|signature/i

export const isSensitiveName = (name: string) => sensitive.test(name)

/** The same data without any member that has such a name. */
export function withoutSecrets<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutSecrets) as T
  if (typeof value !== "object" || value === null) return value
  const open = Object.entries(value).filter(([name]) => !isSensitiveName(name))
  return Object.fromEntries(open.map(([name, member]) => [name, withoutSecrets(member)])) as T
}
