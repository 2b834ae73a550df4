/**
 * Shortens a file name to a number of bytes without splitting a character. File systems limit names in bytes, and a
 * Chinese character has three.
 */
export function shortenName(name: string, maxBytes: number) {
  const characters = Array.from(name)
  let bytes = 0
  const end = characters.findIndex((character) => (bytes += Buffer.byteLength(character)) > maxBytes)
  return end === -1 ? name : characters.slice(0, end).join("")
}
