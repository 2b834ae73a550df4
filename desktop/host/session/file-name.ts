import { isUtf8 } from "node:buffer"
import { basename } from "node:path"

/**
 * Returns the name of a downloaded file, from its "Content-Disposition" header or its address. Like Chromium, it ignores
 * names that aren't in UTF-8. `fetch` turns each byte of a header into one character.
 */
export function downloadNameOf(url: string, disposition: string): string {
  const match =
    /filename\*=utf-8''([^;]+)/i.exec(disposition) ??
    /filename="([^"]+)/i.exec(disposition) ??
    /filename=([^";]+)/i.exec(disposition)
  const address = URL.parse(url)
  const name = decodeName(match?.[1] ?? "") || decodeName(address?.host ? basename(address.pathname) : "")
  return name.replace(/^\.+/, "").replace(/[\\/]/g, "_") || "download"
}

function decodeName(name: string): string {
  const text = name.replace(/%([\da-f]{2})/gi, (_, byte: string) => String.fromCharCode(Number.parseInt(byte, 16)))
  const bytes = Buffer.from(text, "latin1")
  return isUtf8(bytes) ? bytes.toString() : ""
}
