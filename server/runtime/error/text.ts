// Converts anything that was thrown to readable text.

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null

/** Returns a readable message, which is never empty. */
export function errorMessage(error: unknown): string {
  if (!isRecord(error)) return String(error) || unknownError
  // The text of Effect's wrapper only says that there was an error.
  if (error["_tag"] === "UnknownError" && error["cause"] !== undefined) return errorMessage(error["cause"])
  const { name, message, data } = error
  // Some errors repeat their name as message and have the real message in `data`.
  const texts = [message === name ? undefined : message, isRecord(data) ? data["message"] : undefined, message]
  if (error instanceof Error) texts.push(name)
  const text = texts.find((text): text is string => typeof text === "string" && text !== "")
  return text === undefined ? (ownText(error) ?? errorFormat(error)) : withReason(text, error)
}

/** Adds the cause, such as a full disk, to errors of files and of the database, which only say what was tried. */
function withReason(text: string, error: Readonly<Record<string, unknown>>) {
  if (!(error instanceof Error) || !["PlatformError", "SqlError"].includes(String(error["_tag"]))) return text
  const [reason = ""] = rootCause(error).message.split(", ")
  return text.includes(reason) ? text : `${text}: ${reason}`
}

/** Returns the error at the end of the chain of causes. */
export const rootCause = (error: Error): Error => (error.cause instanceof Error ? rootCause(error.cause) : error)

const unknownError = "unknown error"

/** Returns the most detailed text: the stack, or JSON. */
function errorFormat(error: unknown): string {
  if (error instanceof Error) return error.stack ?? `${error.name}: ${error.message}`
  if (!isRecord(error)) return String(error)
  try {
    const json = JSON.stringify(error, undefined, 2)
    if (json !== "{}") return json
  } catch {
    return "Unexpected error (unserializable)"
  }
  const type = typeName(error) === "Object" ? "Error" : typeName(error)
  const fields = Object.getOwnPropertyNames(error)
  return ownText(error) ?? (fields.length === 0 ? `${type} (no message)` : `${type} { ${fields.join(", ")} }`)
}

/** Converts an error to a flat record. May be used by whatever logs errors or sends them to another process. */
export function errorData(error: unknown): Readonly<Record<string, string | number | boolean>> {
  const message = errorMessage(error)
  const formatted = errorFormat(error)
  if (error instanceof Error) {
    const { name: type, stack, cause } = error
    return {
      type,
      message,
      ...(stack && { stack }),
      ...(cause !== undefined && { cause: errorFormat(cause) }),
      formatted
    }
  }
  if (!isRecord(error) || Array.isArray(error)) return { type: typeof error, message, formatted }
  const fields = Object.entries(error).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, toFlatValue(value)]]
  )
  const type = typeof error["type"] === "string" ? error["type"] : typeName(error)
  return { ...Object.fromEntries(fields), type, message, formatted }
}

function toFlatValue(value: unknown) {
  if (typeof value === "number" || typeof value === "boolean") return value
  if (value instanceof Error) return value.message
  return isRecord(value) ? (ownText(value) ?? noText) : String(value)
}

const noText = "[object Object]"

function ownText(record: object) {
  try {
    return [String(record)].find((text) => text !== "" && text !== noText)
  } catch {
    // An object without a prototype has no `toString`.
    return undefined
  }
}

const typeName = (record: object) => record.constructor?.name ?? "Object"
