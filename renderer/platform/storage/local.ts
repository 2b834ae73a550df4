// Small values in local storage that can't wait for the desktop's stores, as in the first paint or a closing page.

import { parseJson } from "#common/json.ts"

/** Contains only values that the storage has refused. Any others would hide newer values from other windows. */
const refusedValues = new Map<string, string>()

/** Returns undefined if the value is missing. Text that isn't JSON, which earlier versions stored, is returned as it is. */
export function readLocal(key: string) {
  try {
    const text = refusedValues.get(key) ?? localStorage.getItem(key)
    if (text === null) return undefined
    const value = parseJson(text)
    return value === undefined ? text : value
  } catch (error) {
    console.warn(`Could not read "${key}"`, error)
    return undefined
  }
}

export function localKeys() {
  try {
    return [...refusedValues.keys(), ...Object.keys(localStorage)]
  } catch (error) {
    console.warn("Could not list the stored values", error)
    return []
  }
}

export function writeLocal(key: string, value: unknown) {
  const text = JSON.stringify(value)
  try {
    localStorage.setItem(key, text)
    refusedValues.delete(key)
  } catch (error) {
    console.warn(`"${key}" lasts only as long as this page`, error)
    refusedValues.set(key, text)
  }
}

export function removeLocal(key: string) {
  refusedValues.delete(key)
  try {
    localStorage.removeItem(key)
  } catch (error) {
    console.warn(`Could not remove "${key}"`, error)
  }
}
