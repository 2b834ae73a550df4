// Local storage answers at once, so the sidebar's first frame has its stored size. It may also be denied or full.

export function readPreference(key: string) {
  try {
    return localStorage.getItem(key)
  } catch (error) {
    console.warn(`Could not read "${key}"`, error)
    return null
  }
}

export function writePreference(key: string, text: string) {
  try {
    localStorage.setItem(key, text)
  } catch (error) {
    console.warn(`Could not store "${key}"`, error)
  }
}
