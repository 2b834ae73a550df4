// Makes fonts whose characters look like others, as those of some journals. A PDF embeds them as its FontFile.

/** The corners of a line around a character, each as x and y, in thousandths of the letter height. */
export type Corners = readonly (readonly [x: number, y: number])[]

/** Type 1 fonts have numbers of four bytes behind this one, and the commands have bytes of their own. */
const NUMBER = 255
const SET_WIDTH = 13
const MOVE = 21
const LINE = 5
const CLOSE = 9
const END = 14

/** Returns a Type 1 font in plain text, with the drawings by the names of the characters. */
export function drawFont(drawings: Readonly<Record<string, readonly Corners[]>>, width = 760) {
  const characters = Object.entries(drawings).map(([name, lines]) => {
    const program = characterProgram(lines, width)
    return `/${name} ${program.length} RD ${program} ND\n`
  })
  const secret = `/Private 9 dict dup begin /lenIV -1 def\n2 index /CharStrings 9 dict dup begin\n${characters.join("")}end\n`
  return `%!PS-AdobeFont-1.0: Drawn\n/FontMatrix [0.001 0 0 0.001 0 0] readonly def\ncurrentfile eexec\n${encrypt(secret)}`
}

function characterProgram(lines: readonly Corners[], width: number) {
  const bytes = [...numbers(0, width), SET_WIDTH]
  let last = [0, 0] as readonly [number, number]
  for (const corners of lines) {
    for (const [index, corner] of corners.entries()) {
      bytes.push(...numbers(corner[0] - last[0], corner[1] - last[1]), index === 0 ? MOVE : LINE)
      last = corner
    }
    bytes.push(CLOSE)
  }
  return String.fromCharCode(...bytes, END)
}

const numbers = (...values: readonly number[]) =>
  values.flatMap((value) => [NUMBER, ...new Uint8Array(new Int32Array([value]).buffer).toReversed()])

/** The format hides the characters of a font with this cipher, whose keys are public. */
function encrypt(secret: string) {
  let key = 55_665
  const bytes = Array.from(`\0\0\0\0${secret}`, (character) => {
    const byte = character.charCodeAt(0) ^ (key >> 8)
    key = ((byte + key) * 52_845 + 22_719) & 0xffff
    return byte
  })
  return Buffer.from(bytes).toString("hex")
}
