// Detects the type of a file by its first bytes, whatever its name is.

/** Formats from before 2007, and newer files that are encrypted with a password. */
const CONTAINER = [0xd0, 0xcf, 0x11, 0xe0]
const ZIP = [0x50, 0x4b, 0x03, 0x04]

export const isOleContainer = (bytes: Uint8Array) => CONTAINER.every((byte, index) => bytes[index] === byte)

export const isZip = (bytes: Uint8Array) => ZIP.every((byte, index) => bytes[index] === byte)

/** Whether the bytes look like text, in any encoding. */
export function isText(bytes: Uint8Array) {
  const [first, second] = bytes
  const isMarked = (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff)
  return isMarked || !bytes.subarray(0, 512).some((byte) => byte < 9 || (byte > 13 && byte < 32))
}

export const isRichText = (bytes: Uint8Array) => beginningOf(bytes).trimStart().startsWith("{\\rtf")

/** A web page with its pictures, in the format of e-mails. */
export const isWebArchive = (bytes: Uint8Array) =>
  /^\s*(MIME-Version|From|Content-Type):[^]*multipart\/related/i.test(beginningOf(bytes))

/** Word's format from 2003. */
export const isWordXml = (bytes: Uint8Array) => /<(\w+:)?(wordDocument|package)\s/.test(beginningOf(bytes))

/** Whether the text has to be converted before anybody can read it. */
export const isEncodedDocument = (bytes: Uint8Array) => isRichText(bytes) || isWebArchive(bytes) || isWordXml(bytes)

const beginningOf = (bytes: Uint8Array) =>
  new TextDecoder("windows-1252").decode(bytes.subarray(0, 4096)).replace(/^ï»¿/, "")
