/** URL-safe and without padding: how a directory (its "slug") or a server key stands in a route. */
export function base64Encode(text: string) {
  const binary = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join("")
  return btoa(binary).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "")
}

/** Throws when the text is not base64. */
export function base64Decode(encoded: string) {
  const binary = atob(encoded.replaceAll("-", "+").replaceAll("_", "/"))
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(Uint8Array.from(binary, (byte) => byte.charCodeAt(0)))
}

/** For route parameters, which may be absent or anything at all. */
export function decode64(encoded: string | undefined) {
  if (encoded === undefined) return undefined
  try {
    return base64Decode(encoded)
  } catch {
    return undefined
  }
}
