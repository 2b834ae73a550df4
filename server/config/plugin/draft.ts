// Copies for hooks. They change their output in place, but the server shares its records between turns.

/** Copies all arrays and plain objects. Functions and instances of classes are not copied. */
export function draftOf<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(draftOf) as Value
  if (!isPlain(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, draftOf(member)])) as Value
}

/**
 * Returns the changed value of a draft. Unchanged parts are the original's objects, and the result shares no object
 * with the draft.
 */
export function applyDraft<Value>(original: Value, draft: Value): Value {
  if (Array.isArray(original) && Array.isArray(draft)) {
    const items = draft.map((item, index) => applyDraft(original[index], item))
    const isSame = items.length === original.length && items.every((item, index) => item === original[index])
    return isSame ? original : (items as Value)
  }
  if (!isPlain(original) || !isPlain(draft)) return draftOf(draft)
  const members = Object.entries(draft).map(([key, member]) => [key, applyDraft(original[key], member)] as const)
  const isSame =
    members.length === Object.keys(original).length &&
    members.every(([key, member]) => Object.hasOwn(original, key) && member === original[key])
  return isSame ? original : (Object.fromEntries(members) as Value)
}

const isPlain = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && [Object.prototype, null].includes(Object.getPrototypeOf(value))
