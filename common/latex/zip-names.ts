// The names in a ZIP file. Chinese Windows writes GB18030 and macOS writes UTF-8, and neither says so.

export interface ZipName {
  rawFilename: Uint8Array
  /** The name as the archive states it in Unicode, by its flag or its extra field. */
  unicode: string | undefined
  versionMadeBy: number
}

const UNIX_SYSTEMS = [3, 19]
const UTF8_THREE_BYTES = 0xe0

/** Decided for the whole archive: 图 and 图片 in GB18030 happen to be valid UTF-8, of other letters. */
export function zipNames(entries: readonly ZipName[]) {
  const unmarked = entries.filter(({ unicode }) => unicode === undefined)
  const isUtf8 =
    unmarked.every(({ rawFilename }) => isValidUtf8(rawFilename)) &&
    unmarked.some(
      ({ rawFilename, versionMadeBy }) =>
        UNIX_SYSTEMS.includes(versionMadeBy >> 8) || rawFilename.some((byte) => byte >= UTF8_THREE_BYTES)
    )
  const decoder = new TextDecoder(isUtf8 ? "utf-8" : "gb18030")
  return entries.map(({ unicode, rawFilename }) => unicode ?? decoder.decode(rawFilename))
}

const isValidUtf8 = (bytes: Uint8Array) => !new TextDecoder().decode(bytes).includes("\uFFFD")
