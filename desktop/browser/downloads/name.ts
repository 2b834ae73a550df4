import { isUtf8 } from "node:buffer"
import type { DownloadItem } from "electron"
import { guessEncoding } from "#common/encoding/encoding.ts"
import { isUsedAutomatically } from "#common/safety/protected-file.ts"
import { shortenName } from "#desktop/cloud/shorten-name.ts"

/** File systems allow 255 bytes. The rest is for the extension and a number. */
const MAX_STEM_BYTES = 200
const MAX_EXTENSION_BYTES = 20

/**
 * Returns the name that the site has given to a file. Chromium ignores percent-encoded names that aren't in UTF-8, which
 * are common on Chinese sites.
 */
export function downloadNameOf(item: Pick<DownloadItem, "getContentDisposition" | "getFilename">) {
  const disposition = item.getContentDisposition()
  const [, quoted, plain = ""] = /filename\s*=\s*(?:"([^"]*)|([^;]*))/i.exec(disposition) ?? []
  const name = quoted ?? plain
  const text = name.replace(/%([\da-f]{2})/gi, (_, byte: string) => String.fromCharCode(Number.parseInt(byte, 16)))
  const bytes = Buffer.from(text, "latin1")
  // "filename*=" says which encoding it has. Bytes that aren't percent-encoded are already lost in Electron's text.
  const isFound = isUtf8(bytes) || /filename\*/i.test(disposition) || /[^ -~]/.test(name)
  if (isFound) return item.getFilename()
  // As in "5%Fe.pdf"
  const isPercentage = /^[^%]*\d%[^%]*$/.test(name)
  return isPercentage ? name : new TextDecoder(guessEncoding(bytes, "gb18030")).decode(bytes)
}

/** Converts a file name from a web site to one that is valid and harmless on all systems. */
export function safeDownloadName(name: string) {
  const safe = name
    // oxlint-disable-next-line no-control-regex
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "_")
    // Bidirectional control characters could make "fdp.exe" look like "exe.pdf".
    .replace(/[\u202a-\u202e\u2066-\u2069]/g, "")
    // Many blanks could hide the real extension.
    .replace(/\s{2,}/g, " ")
    .replace(/[. ]+$/, "")
  const { stem, extension } = splitName(safe)
  const shortened = shortenName(stem, MAX_STEM_BYTES) + extension || "document"
  // Some programs read files with special names by themselves, such as the agent's instructions.
  const names = [shortened, `_${shortened}`]
  return names.find((one) => !isUsedAutomatically(one)) ?? `${shortened}.txt`
}

export function splitName(name: string) {
  const dot = name.lastIndexOf(".")
  const isExtension = dot > 0 && Buffer.byteLength(name.slice(dot)) <= MAX_EXTENSION_BYTES
  return isExtension ? { stem: name.slice(0, dot), extension: name.slice(dot) } : { stem: name, extension: "" }
}
