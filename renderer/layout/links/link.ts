// Parses links that open a folder. Any web page can create one, so their content is never trusted.

import type { OperatingSystem } from "#renderer/platform/os.ts"

export interface DeepLink {
  directory: string
  prompt?: string
}

/** Parses "…://open-project?directory=" and "…://new-session?directory=&prompt=". */
export function parseDeepLink(text: string): DeepLink | undefined {
  const url = URL.parse(text)
  const directory = url?.searchParams.get("directory")
  const prompt = url?.searchParams.get("prompt")
  if (!url || !directory) return undefined
  if (url.hostname === "open-project") return { directory }
  return url.hostname === "new-session" ? { directory, ...(prompt && { prompt }) } : undefined
}

/** Whether it is an absolute path on this computer that can't be mistaken for another one. */
export function isPlainLocalPath(path: string, os: OperatingSystem | undefined) {
  // With control or bidirectional characters, or "..", the dialog would show one folder and open another.
  if (/[\p{Cc}\p{Bidi_Control}]/u.test(path) || path.split(/[/\\]/).some((name) => /^\.\.? *$/.test(name))) return false
  if (os === "windows") return /^[a-z]:[/\\]/i.test(path)
  // The automounter connects to any host that is named below these two.
  return /^\/(?![/\\])/.test(path) && !/^\/(net|Network)(\/|$)/i.test(path)
}
