// Tells how unlikely a text is in the languages that are written in an old encoding.

import { CHINESE, JAPANESE, KOREAN } from "#common/encoding/common-characters.ts"

/** The costs are bits: a character that is half as frequent costs one more. */
type Costs = readonly (readonly [characters: string, cost: number])[]

// oxlint-disable-next-line no-control-regex -- These are all ASCII characters.
export const ASCII_CHARACTERS = /[\0-\x7F]/g
export const ASCII_COST = 4
const RARE = 22
const INVALID = 40

/** The most frequent ones come first. */
const HALF_WIDTH_KANA = "ﾞｰﾝﾄﾌﾙｽﾟｼｸｲﾊﾃﾗﾀﾘｱｯｶｻｺﾛﾚｨﾎｧﾏｮﾍｴｷｳｾｵﾒﾑﾋｪﾅｹﾁｭｬﾆﾓｿｫﾜﾈﾐﾕﾉﾂｩﾔﾇﾖｦ"
const JAPANESE_MARKS = "、。「」・ー　"
const CHINESE_MARKS = "，。、；：？！“”‘’（）《》「」『』—…·％　"
const WESTERN_MARKS = "°±²³·×µ–—‘’“”„…€£§©®½¼¾«»•\u00A0"

const CYRILLIC = "оеаинтрслвпкдмуязыьйбчгжфхцюшщэъіїєёґ"
const GREEK = "αοετινσρμηπκυςλίδγέήόάχωθφύώβξζψϊϋΐΰ"
const HEBREW = "יוהלאמתשרבנדעקחםפטגכסצזןךףץ"
const ARABIC = "اليمترةونفدعبسحقكصأطجخهإشذغضزىئظثءؤ،؟ًُِّ"
const THAI = "า่อรมก้นเงดัลีตบยไแสิวขพทหจคปืะูชำ์ใถฟุ็โผณซึภญธษฉฐศ"
const ACCENTS = {
  french: "éàèêôîâçùœûïë",
  german: "üäößé",
  spanish: "óáíéñúü¿¡ºª",
  portuguese: "ãçáéíóõúêâôà",
  italian: "èàòùéìó",
  swedish: "äöåéšž",
  danish: "øåæéöô",
  dutch: "ëéïèüóö",
  icelandic: "íáðóéþöúýæ",
  polish: "łżąęśóćńź",
  czech: "íáéýčřěžšúůňťóďľôäĺŕ",
  hungarian: "áéőíöüóúű",
  croatian: "čšžćđ",
  romanian: "ăîâşţ",
  turkish: "ışçüğİöâîû"
}
const PINYIN = "āáǎàēéěèīíǐìōóǒòūúǔùǖǘǚǜ"

/** What a text costs, if it is decoded in this encoding. The first number is for the encoding itself: few users have it. */
export const languageCosts = {
  gb18030: byIdeograph(0, () => [
    [charactersOf("gb18030", [0xd8, 0xf7], 0xa1), 18],
    [charactersOf("gb18030", [0xb0, 0xd7], 0xa1), 14],
    [charactersOf("gb18030", [0xa1, 0xa3], 0xa1), 13],
    [CHINESE, 10],
    [CHINESE_MARKS, 9]
  ]),
  big5: byIdeograph(3, () => [
    [charactersOf("big5", [0xc9, 0xf9], 0x40), 19],
    [charactersOf("big5", [0xa4, 0xc6], 0x40), 14],
    [charactersOf("big5", [0xa1, 0xa3], 0x40), 14],
    [CHINESE, 10],
    [CHINESE_MARKS, 9]
  ]),
  shift_jis: byIdeograph(8, () => [
    [charactersOf("shift_jis", [0x98, 0xea], 0x40), 18],
    [charactersOf("shift_jis", [0x88, 0x97], 0x40), 14],
    [charactersOf("shift_jis", [0x81, 0x81], 0x40), 14],
    [charactersOf("shift_jis", [0x82, 0x83], 0x40), 9],
    [CHINESE + JAPANESE, 11],
    ...byRank(HALF_WIDTH_KANA, 3.8, 0.09),
    [JAPANESE_MARKS, 8]
  ]),
  "euc-kr": byIdeograph(8, () => [
    [charactersOf("euc-kr", [0xca, 0xfd], 0xa1), 20],
    [charactersOf("euc-kr", [0xa1, 0xa3], 0xa1), 15],
    [charactersOf("euc-kr", [0xb0, 0xc8], 0xa1), 13],
    [KOREAN, 10],
    [KOREAN.slice(0, 100), 8]
  ]),
  "euc-jp": byIdeograph(11, () => [
    [charactersOf("euc-jp", [0xd0, 0xf4], 0xa1), 18],
    [charactersOf("euc-jp", [0xb0, 0xcf], 0xa1), 14.5],
    [charactersOf("euc-jp", [0xa1, 0xa3], 0xa1), 14],
    [charactersOf("euc-jp", [0xa4, 0xa5], 0xa1), 9],
    [CHINESE + JAPANESE, 12],
    [JAPANESE_MARKS, 8]
  ]),
  "windows-1251": byAlphabet(8, CYRILLIC),
  "koi8-r": byAlphabet(14, CYRILLIC),
  ibm866: byAlphabet(20, CYRILLIC),
  "iso-8859-5": byAlphabet(22, CYRILLIC),
  "windows-1253": byAlphabet(12, GREEK),
  "windows-1255": byAlphabet(18, HEBREW),
  "windows-1256": byAlphabet(14, ARABIC),
  "windows-874": byAlphabet(14, THAI),
  "windows-1252": byAccents({
    french: 2,
    german: 2,
    spanish: 2,
    swedish: 3,
    portuguese: 4,
    italian: 4,
    danish: 4,
    dutch: 6,
    icelandic: 16
  }),
  "windows-1250": byAccents({ polish: 9, czech: 9, hungarian: 11, croatian: 12, romanian: 12 }),
  "windows-1254": byAccents({ turkish: 9 })
}

/** For short texts that could be UTF-8 by chance, such as 目录 in GBK, which would be "Ŀ¼". */
export const utf8Cost = byCharacter(0, () => {
  const letters = Object.values({ ...ACCENTS, PINYIN, CYRILLIC, GREEK, HEBREW, ARABIC, WESTERN_MARKS }).join("")
  return [
    [charactersOf("utf-8", [0xc2, 0xdf], 0x80), 16],
    [letters + letters.toUpperCase(), 1]
  ]
})

/** Later costs replace earlier ones. */
function byCharacter(start: number, costs: () => Costs, otherCost = RARE) {
  let table: Map<string, number> | undefined
  return (text: string) => {
    table ??= new Map(costs().flatMap(([characters, cost]) => Array.from(characters, (each) => [each, cost] as const)))
    table.set("\uFFFD", INVALID)
    let sum = start
    for (const character of text) sum += character <= "\x7F" ? ASCII_COST : (table.get(character) ?? otherCost)
    return sum
  }
}

/** Such a character does not stand within a Latin word. */
function byIdeograph(start: number, costs: () => Costs) {
  const costOf = byCharacter(start, costs)
  return (text: string) => costOf(text) + count(text, WITHIN_LATIN_WORD) * 8 + count(text, IMPOSSIBLE_KANA) * 12
}

const WITHIN_LATIN_WORD = /(?<=[a-z])[^\0-\x7F](?=[a-z])/gi
/** Half-width voice marks after a syllable without a voice, and what can't begin a word. */
const IMPOSSIBLE_KANA = /(?<![ｳｶ-ﾄﾊ-ﾎ])ﾞ|(?<![ﾊ-ﾎ])ﾟ|(?<![ｦ-ﾟ])[ｧ-ｰﾝ]/g

/** A text in an alphabet has only few letters beyond it, and no capital letters within words. */
function byAlphabet(start: number, alphabet: string) {
  const costs = byCharacter(start, () => [["«»№–—°", 9], ...rankLetters(alphabet, 3.2, 0.16)], 14)
  return (text: string) => costs(text) + count(text, CAPITAL_WITHIN_WORD) * 10 + count(text, TWO_ALPHABETS) * 8
}

const CAPITAL_WITHIN_WORD = /(?<=(?![A-Z])\p{Ll})(?![A-Z])\p{Lu}/gu
const TWO_ALPHABETS = /(?<=[a-z])(?![a-z])[\p{L}\p{M}]|(?![a-z])[\p{L}\p{M}](?=[a-z])/giu

/** The text is in one of the languages. Accented letters mostly stand alone between ASCII letters. */
function byAccents(startByLanguage: Partial<Record<keyof typeof ACCENTS, number>>) {
  const languages = Object.entries(startByLanguage).map(([name, start]) =>
    byCharacter(start, () => [[WESTERN_MARKS, 7], ...rankLetters(ACCENTS[name as keyof typeof ACCENTS], 5, 0.4)], 13)
  )
  return (text: string) =>
    Math.min(...languages.map((costs) => costs(text))) +
    count(text, ADJACENT) * 5 +
    count(text, MARK_WITHIN_WORD) * 10 +
    count(text, UNPRONOUNCEABLE) * 7 -
    count(text, UNIT) * 5
}

const ADJACENT = /(?<=[^\0-\x7F\u00A0])[^\0-\x7F\u00A0]/g
const MARK_WITHIN_WORD = /(?<=\p{L})[°±²³µ£¥§©®¹º»«¿¡¼½¾]\p{L}/gu
const VOWEL = "[aeiouyàáâãäåæèéêëěęìíîïòóôõöøőœùúûüůűýÿăąıİ]"
const CONSONANT = `(?!${VOWEL})\\p{L}`
/** What the languages of the other encodings have in the same place, such as ń or č. */
const UNPRONOUNCEABLE = new RegExp(
  [
    `(?<=${VOWEL})(?![a-z])${VOWEL}(?=${VOWEL})`,
    `(?<=(?!${VOWEL})[a-z]|(?<!\\p{L}))(?![a-z])${CONSONANT}(?=${CONSONANT}|(?!\\p{L}))`,
    `ñ(?!${VOWEL})`,
    `[èìòù](?=${VOWEL})`,
    "œ(?!u)",
    "ã(?![aeiosu]|(?!\\p{L}))"
  ].join("|"),
  "giu"
)
const UNIT = /°(?=[CF])|µ(?=[mMgLlsA])|(?<=m)[²³]|[±×](?=[ \d])/g

const rankLetters = (letters: string, first: number, step: number): Costs =>
  byRank(letters, first, step).flatMap(([letter, cost]) => [
    [letter.toUpperCase(), cost + 1],
    [letter, cost]
  ])

const byRank = (characters: string, first: number, step: number): Costs =>
  Array.from(characters, (character, rank) => [character, first + rank * step])

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

/** Returns all characters whose first byte is in the range, and whose second one is at least `second`. */
function charactersOf(encoding: string, [first, last]: readonly [number, number], second: number) {
  const bytes: number[] = []
  for (let lead = first; lead <= last; lead++)
    for (let trail = second; trail <= 0xfe; trail++) if (trail !== 0x7f) bytes.push(lead, trail, 0x0a)
  return new TextDecoder(encoding).decode(Uint8Array.from(bytes)).replace(/[\n\uFFFD]/g, "")
}
