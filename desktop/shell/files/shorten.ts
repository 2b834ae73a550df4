/** File systems count a name in bytes, of which a Chinese character takes three. Never cuts within a character. */
export function shortenName(name: string, maxBytes: number) {
  const characters = Array.from(name)
  let bytes = 0
  const end = characters.findIndex((character) => (bytes += Buffer.byteLength(character)) > maxBytes)
  return end === -1 ? name : characters.slice(0, end).join("")
}
