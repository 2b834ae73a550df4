import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { encodeOldText } from "#common/encoding/old-encoding.ts"

/** Takes any encoding that `TextDecoder` knows. Replaces characters that it lacks by question marks. */
export function encodeText(text: string, encoding: string): Buffer {
  switch (encoding) {
    case "utf-8":
      return Buffer.from(text)
    case "utf-16le":
      return Buffer.from(text, "utf16le")
    case "utf-16be":
      return Buffer.from(text, "utf16le").swap16()
    case "gb18030":
      return encodeGb18030(text)
    default:
      return encodeOldText(text, encoding)
  }
}
