export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value)

/** JSON data with any members. */
export type JsonRecord = Readonly<Record<string, unknown>>

/** Returns the value if it is a record, and otherwise an empty record. */
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Returns the value if it is text, and otherwise undefined. */
export const optionalText = (value: unknown) => (typeof value === "string" ? value : undefined)

/** Returns the value if it is text, and otherwise an empty text. */
export const textOf = (value: unknown) => optionalText(value) ?? ""

/** Returns undefined if the text is not valid JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Returns a copy without the members that are undefined. */
export const withoutAbsent = <T extends object>(members: T) =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as {
    [Name in keyof T]?: Exclude<T[Name], undefined>
  }

export const isUUID = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value)

/** Whether two values have the same JSON text, which depends on the order of their members. */
export const sameJSON = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
