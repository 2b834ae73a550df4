/** The types of files that models accept directly, by extension. All other files are read as text. */
export const mediaTypes = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["pdf", "application/pdf"]
])

export function guessMime(uri: string) {
  if (uri.startsWith("data:")) return /^data:([^;,]+)/.exec(uri)?.[1] ?? "text/plain"
  const extension = /\.(\w+)(?:[?#]|$)/.exec(uri)?.[1] ?? ""
  return mediaTypes.get(extension.toLowerCase()) ?? "text/plain"
}
