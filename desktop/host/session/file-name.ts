import { isUtf8 } from "node:buffer"
import { basename } from "node:path"

/** Returns the name of a downloaded file, from its "Content-Disposition" header or its address. */
export function downloadNameOf(url: string, disposition: string): string {
  const match =
    /filename\*=utf-8''([^;]+)/i.exec(disposition) ??
    /filename="([^"]+)/i.exec(disposition) ??
    /filename=([^";]+)/i.exec(disposition)
  const address = URL.parse(url)
  const name = decodeName(match?.[1] ?? (address?.host ? address.pathname : ""))
  return basename(name.replaceAll("\\", "/")).replace(/^\.+/, "") || "download"
}

/**
 * Chinese sites write file names in UTF-8 or GB18030, percent-encoded or not. `fetch` turns each byte of a header into
 * one character.
 */
function decodeName(name: string): string {
  const text = name.replace(/%([\da-f]{2})/gi, (_, byte: string) => String.fromCharCode(Number.parseInt(byte, 16)))
  const bytes = Buffer.from(text, "latin1")
  if (isUtf8(bytes)) return bytes.toString()
  const isChinese = /^([^\x80-\xff]|[\xa1-\xf7][\xa1-\xfe])*$/.test(text)
  return isChinese ? new TextDecoder("gb18030").decode(bytes) : text
}
