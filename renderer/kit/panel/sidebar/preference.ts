// Local storage is synchronous, so the sidebar has its stored size in the first frame. Access may be denied, or the
// storage full.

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
