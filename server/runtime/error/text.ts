// What to tell people about anything that was thrown.

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null

/** One readable text, never empty. */
export const errorMessage = (error: unknown): string => {
  if (!isRecord(error)) return String(error) || unknownError
  const { name, message, data } = error
  // A named error has its name for a message, and says the rest in its data.
  const texts = [message === name ? undefined : message, isRecord(data) ? data["message"] : undefined, message]
  if (error instanceof Error) texts.push(name)
  const text = texts.find((text): text is string => typeof text === "string" && text !== "")
  return text === undefined ? plainText(error) : withReason(text, error)
}

/** Errors of files and of the database tell what was tried. Why it failed, such as a full disk, stands in their cause. */
const withReason = (text: string, error: Readonly<Record<string, unknown>>) => {
  if (!(error instanceof Error) || !["PlatformError", "SqlError"].includes(String(error["_tag"]))) return text
  const [reason = ""] = innermost(error).message.split(", ")
  return text.includes(reason) ? text : `${text}: ${reason}`
}

/** What went wrong first. */
export const innermost = (error: Error): Error => (error.cause instanceof Error ? innermost(error.cause) : error)

const unknownError = "unknown error"

const plainText = (record: object): string => {
  try {
    const text = String(record)
    if (text !== "" && text !== "[object Object]") return text
    const json = JSON.stringify(record, undefined, 2)
    if (json !== "{}") return json
  } catch {
    return "Unexpected error (unserializable)"
  }
  const type = record.constructor.name === "Object" ? "Error" : record.constructor.name
  const fields = Object.getOwnPropertyNames(record)
  return fields.length === 0 ? `${type} (no message)` : `${type} { ${fields.join(", ")} }`
}
