/** URL-safe base64 without padding. Routes contain directories (as "slugs") and server keys in this form. */
export function base64Encode(text: string) {
  const binary = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join("")
  return btoa(binary).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "")
}

/** Throws if the text isn't base64. */
export function base64Decode(encoded: string) {
  const binary = atob(encoded.replaceAll("-", "+").replaceAll("_", "/"))
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(Uint8Array.from(binary, (byte) => byte.charCodeAt(0)))
}

/** Decodes a route parameter. Returns undefined if it is absent or invalid. */
export function decode64(encoded: string | undefined) {
  if (encoded === undefined) return undefined
  try {
    return base64Decode(encoded)
  } catch {
    return undefined
  }
}
