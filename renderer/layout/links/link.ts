// Links that open a folder. Any web page can make one, so nothing in them is trusted.

import type { OperatingSystem } from "#renderer/platform/os.ts"

export interface DeepLink {
  directory: string
  prompt?: string
}

/** Reads "…://open-project?directory=" and "…://new-session?directory=&prompt=". */
export function parseDeepLink(text: string): DeepLink | undefined {
  const url = URL.parse(text)
  const [directory, prompt] = [url?.searchParams.get("directory"), url?.searchParams.get("prompt")]
  if (!url || !directory) return undefined
  if (url.hostname === "open-project") return { directory }
  return url.hostname === "new-session" ? { directory, ...(prompt && { prompt }) } : undefined
}

/** True for a full path on this computer that reads as what it is. */
export function isPlainLocalPath(path: string, os: OperatingSystem | undefined) {
  // Control and direction characters, or a way back up, would let the dialog show one folder and open another.
  if (/[\p{Cc}\p{Bidi_Control}]/u.test(path) || path.split(/[/\\]/).some((name) => /^\.\.? *$/.test(name))) return false
  if (os === "windows") return /^[a-z]:[/\\]/i.test(path)
  // The automounter fetches whatever host is named under these two.
  return /^\/(?![/\\])/.test(path) && !/^\/(net|Network)(\/|$)/i.test(path)
}
