// The decoder's own typings bring Node's globals into the pages, so tsconfig.json points to this file instead.

/** Keyed by "t" and the tag's number. */
type Directory = Record<`t${number}`, number[] | undefined> & { data?: Uint8Array }

declare const UTIF: {
  decode(file: ArrayBuffer): Directory[]
  decodeImage(file: ArrayBuffer, directory: Directory): void
  toRGBA8(directory: Directory): Uint8Array<ArrayBuffer>
}
export default UTIF
