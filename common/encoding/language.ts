// Tells how unlikely a text is in the languages that are written in an old encoding.

import { CHINESE, KOREAN } from "#common/encoding/common-characters.ts"

/** The costs are bits: a character that is half as frequent costs one more. */
type Costs = readonly (readonly [characters: string, cost: number])[]

// oxlint-disable-next-line no-control-regex -- These are all ASCII characters.
export const ASCII_CHARACTERS = /[\0-\x7F]/g
export const ASCII_COST = 4
const RARE = 22
const INVALID = 40

const HALF_WIDTH_KANA = "｡｢｣､･ｦｧｨｩｪｫｬｭｮｯｰｱｲｳｴｵｶｷｸｹｺｻｼｽｾｿﾀﾁﾂﾃﾄﾅﾆﾇﾈﾉﾊﾋﾌﾍﾎﾏﾐﾑﾒﾓﾔﾕﾖﾗﾘﾙﾚﾛﾜﾝﾞﾟ"
const JAPANESE_MARKS = "、。「」・ー　"
const CHINESE_MARKS = "，。、；：？！“”‘’（）《》「」『』—…·％　"

/** What a text costs, if it is decoded in this encoding. The first number is for the encoding itself: few users have it. */
export const languageCosts = {
  gb18030: byCharacter(0, () => [
    [charactersOf("gb18030", [0xd8, 0xf7], 0xa1), 18],
    [charactersOf("gb18030", [0xb0, 0xd7], 0xa1), 14],
    [charactersOf("gb18030", [0xa1, 0xa3], 0xa1), 13],
    [CHINESE, 10],
    [CHINESE_MARKS, 9]
  ]),
  big5: byCharacter(3, () => [
    [charactersOf("big5", [0xc9, 0xf9], 0x40), 19],
    [charactersOf("big5", [0xa4, 0xc6], 0x40), 14],
    [charactersOf("big5", [0xa1, 0xa3], 0x40), 14],
    [CHINESE, 10],
    [CHINESE_MARKS, 9]
  ]),
  shift_jis: byCharacter(6, () => [
    [charactersOf("shift_jis", [0x98, 0xea], 0x40), 18],
    [charactersOf("shift_jis", [0x88, 0x97], 0x40), 13],
    [charactersOf("shift_jis", [0x81, 0x81], 0x40), 14],
    [charactersOf("shift_jis", [0x82, 0x83], 0x40), 9],
    [HALF_WIDTH_KANA, 8],
    [JAPANESE_MARKS, 8]
  ]),
  "euc-kr": byCharacter(6, () => [
    [charactersOf("euc-kr", [0xca, 0xfd], 0xa1), 20],
    [charactersOf("euc-kr", [0xa1, 0xa3], 0xa1), 15],
    [charactersOf("euc-kr", [0xb0, 0xc8], 0xa1), 12.5],
    [KOREAN, 8]
  ]),
  "euc-jp": byCharacter(9, () => [
    [charactersOf("euc-jp", [0xd0, 0xf4], 0xa1), 18],
    [charactersOf("euc-jp", [0xb0, 0xcf], 0xa1), 13],
    [charactersOf("euc-jp", [0xa1, 0xa3], 0xa1), 14],
    [charactersOf("euc-jp", [0xa4, 0xa5], 0xa1), 9],
    [JAPANESE_MARKS, 8]
  ]),
  "windows-1251": byAlphabet(8, "оеаинтсрвл", "а-яёіїєґ"),
  "koi8-r": byAlphabet(16, "оеаинтсрвл", "а-яё"),
  "windows-1253": byAlphabet(25, "αοιεητνσςρκ", "α-ωά-ώ"),
  "windows-1256": byAlphabet(25, "اليمونرتبة", "ء-ي"),
  "windows-874": byAlphabet(25, "านรกเองมยล", "ก-๛"),
  // Accented letters mostly stand alone between ASCII letters.
  "windows-1252": (text: string) =>
    2 +
    costOf(text, [
      [/[°µ±²³·×–—‘’“”éèüöäßñçáíóúàêô]/g, 6],
      [/[^\0-\x7F°µ±²³·×–—‘’“”éèüöäßñçáíóúàêô]/g, 8],
      [/(?<=[^\0-\x7F])[^\0-\x7F]/g, 8],
      [/°(?=[CF])|µ(?=[mMgLlsA])|±(?=[ \d])/g, -5]
    ])
}

/** A text in an alphabet has only few letters beyond it, and no capital letters within words. */
function byAlphabet(start: number, frequent: string, letters: string) {
  const costs = [
    [new RegExp(`[${frequent}]`, "giu"), 4],
    [new RegExp(`(?![${frequent}])[${letters}]`, "giu"), 6.5],
    [new RegExp(`(?<=(?![A-Z])\\p{Ll})(?![A-Z])\\p{Lu}`, "gu"), 10],
    [new RegExp(`(?<=[a-z])[${letters}]|[${letters}](?=[a-z])`, "giu"), 8],
    [new RegExp(`(?![«»№–—°])[^\\0-\\x7F${letters}]`, "giu"), 14],
    [/[«»№–—°]/g, 9]
  ] as const
  return (text: string) => start + costOf(text, costs)
}

const costOf = (text: string, costs: readonly (readonly [RegExp, number])[]) =>
  costs.reduce(
    (sum, [pattern, cost]) => sum + (text.match(pattern)?.length ?? 0) * cost,
    (text.match(ASCII_CHARACTERS)?.length ?? 0) * ASCII_COST
  )

/** Later costs replace earlier ones. */
function byCharacter(start: number, costs: () => Costs) {
  let table: Map<string, number> | undefined
  return (text: string) => {
    table ??= new Map(costs().flatMap(([characters, cost]) => Array.from(characters, (each) => [each, cost] as const)))
    table.set("\uFFFD", INVALID)
    let sum = start
    for (const character of text) sum += character <= "\x7F" ? ASCII_COST : (table.get(character) ?? RARE)
    return sum
  }
}

/** Returns all characters whose first byte is in the range, and whose second one is at least `second`. */
function charactersOf(encoding: string, [first, last]: readonly [number, number], second: number) {
  const bytes: number[] = []
  for (let lead = first; lead <= last; lead++)
    for (let trail = second; trail <= 0xfe; trail++) if (trail !== 0x7f) bytes.push(lead, trail, 0x0a)
  return new TextDecoder(encoding).decode(Uint8Array.from(bytes)).replace(/[\n\uFFFD]/g, "")
}
