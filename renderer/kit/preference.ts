// Small values in local storage. It is synchronous, so the first frame already has the stored theme and sizes.

export function readPreference(key: string) {
  try {
    return localStorage.getItem(key)
  } catch (error) {
    console.warn(`Could not read "${key}"`, error)
    return null
  }
}

/** Removes the value if `text` is undefined. If storage is full or denied, a choice lasts until the window closes. */
export function writePreference(key: string, text: string | undefined) {
  try {
    if (text === undefined) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch (error) {
    console.warn(`Could not store "${key}"`, error)
  }
}
