// Finds a work's authors in the metadata. Programs fill in the owner of the computer, and templates their own author, so
// only names that are printed on the first pages count.

import { escapePattern } from "#common/escape-pattern.ts"
import { foldLetters, lettersOf } from "#desktop/local/knowledge/parse/letters.ts"

/** A candidate is a list of names, or a single text with all of them. */
export function findAuthors(candidates: readonly (readonly string[])[], opening: string) {
  const isPrinted = makePrintTest(opening)
  for (const texts of candidates) {
    const names = (texts.length === 1 ? splitNames(texts[0]!) : texts).map(cleanName).filter(isName)
    // Office programs name the author who has saved the file.
    if (names.length === 1 && isAfterOtherName(names[0]!, opening)) continue
    const printed = names.filter(isPrinted)
    // The text of the page may lack some letters of the others.
    if (printed.length * 3 > names.length * 2) return names
    // Without its first author, a list is wrong. What is not printed at its end is mostly an address.
    if (printed.length > 0 && printed[0] === names[0]) return printed
  }
  return undefined
}

/** Most Chinese have one of these surnames. It tells a name from other words of two characters. */
const SURNAME =
  "[王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗郑梁谢宋唐许韩冯邓曹彭曾肖田董袁潘于蒋蔡余杜叶程苏魏吕丁任沈姚卢姜崔钟谭陆汪范金石廖贾夏韦付方白邹孟熊秦邱江尹薛闫段雷侯龙史陶黎贺顾毛郝龚邵万钱严覃武戴莫孔向汤張劉陳楊黃趙吳孫馬鄭梁謝許韓馮鄧蕭葉蘇呂盧鐘譚陸範賈鄒閻龍陶賀顧龔萬錢嚴湯]"
/** The numbers of the affiliations on the page: "周岚^{1,2}". */
const PRINTED_MARKS = "(?:\\^?\\{[^}]*\\}|\\^?[\\p{N}*∗†‡§¶])*"
const OTHER_NAME = [
  `(?<!\\p{sc=Han})${SURNAME} ?\\p{sc=Han}{1,2}${PRINTED_MARKS}[ \\t，,、;；]+`,
  `\\p{Lu}[\\p{L}.'’-]*(?: \\p{Lu}[\\p{L}.'’-]*)+${PRINTED_MARKS},?\\s*(?:[,;&]|\\band\\b)\\s*`
].join("|")

/** Whether the page has another name before this one. The first name may be shortened: "L. Zhou". */
function isAfterOtherName(name: string, opening: string) {
  const characters = [...name.replace(/\s/g, "")]
  const words = name.split(/[\s.]+/).filter(Boolean)
  const pattern = isChinese(name)
    ? characters.join("\\s*")
    : words.map((word, index) => (words[index + 1] ? `${word[0]}[\\p{L}.]*\\s*` : escapePattern(word))).join("")
  return new RegExp(`(${OTHER_NAME})?${pattern}`, "u").exec(opening)?.[1] !== undefined
}

const isChinese = (name: string) => /^[\p{sc=Han}\s]+$/u.test(name)

const MAIL_ADDRESS = /[\s,，;；(<]*\S+@[\w.-]+[>)]?/g
/** Where LaTeX breaks the line between the authors and their address. */
const ADDRESS = /\[\d+pt\].*/
/** The numbers of the affiliations: "Lan Zhou1,2*, Yi He2". */
const MARKS = /(?<=\p{L}\.?)\s*[\p{N}*∗†‡§¶]+(,\s*[\p{N}*∗†‡§¶]+)*/gu

/** Programs turn a line break between two names into several blanks. A single name may have them too. */
const BREAK = /(?<=\S\s\S+)\s{2,}(?=\S+\s\S)/g

const splitNames = (text: string) =>
  text
    .replace(BREAK, ";")
    .replace(MAIL_ADDRESS, "")
    .replace(ADDRESS, "")
    .replace(MARKS, "")
    .split(/[;；、]/)
    .flatMap(splitAtCommas)

function splitAtCommas(text: string) {
  const names = text.split(/[,，](?!\s*(?:Inc|Ltd|LLC|Co|Corp|Jr|Sr|I+)\b)\s*(?:and\s+)?|\s+(?:and|with|&)\s+/)
  // The comma of "Zhou, Lan" separates the last name from the first name.
  const isWhole = (name: string) => /\p{L}.*\s.*\p{L}|\p{sc=Han}{2}/u.test(name.trim())
  if (!names.some(isWhole)) return [text]
  return names.flatMap((name) => (SEVERAL_CHINESE.test(name.trim()) ? name.trim().split(/\s+/) : name))
}

const SEVERAL_CHINESE = /^\p{sc=Han}{2,4}(\s+\p{sc=Han}{2,4})+$/u

const cleanName = (name: string) =>
  name
    .replace(/^.*\bby\s|\s*[(（<[].*?[)）>\]]|\s[—–]\s.*/g, "")
    .replace(/\s+/g, " ")
    .trim()

const isName = (name: string) => /\p{L}{2}/u.test(name) && !NO_NAME.test(name) && !INSTITUTION.test(name)

/** What office programs and archives fill in, and what can be printed too. */
const NO_NAME = /^(author|作者|中国|cnki|中国知网|.*(user|用户|admin\w*))$/i
/** The owners of licences. They are printed as affiliations. */
const INSTITUTION =
  /(大学|学院|学校|中学|研究院|研究所|实验室|医院|公司|中心|图书馆|出版社|编辑部|杂志社|学报)$|\b(universit\p{L}*|college|school|department|dept|faculty|institut\p{L}*|laborator\p{L}+|hospital|press|journal)\b/iu

function makePrintTest(opening: string) {
  const letters = lettersOf(opening)
  const words = wordsOf(opening)
  const places = Map.groupBy(words.keys(), (index) => words[index]!)
  return (name: string) => {
    if (isChinese(name)) return isChineseNamePrinted(name, opening)
    if (/[^\p{sc=Latin}\P{L}]/u.test(name)) return letters.includes(lettersOf(name))
    const parts = wordsOf(name)
    return parts.length === 1 ? isOrganisation(name, opening) : areTogether(parts, words, places)
  }
}

/** A short name may be part of another word, such as 高山 of 高山植物. A longer one may touch the next name in a table. */
function isChineseNamePrinted(name: string, opening: string) {
  const characters = [...name.replace(/\s/g, "")]
  const pattern = characters.join("\\s*")
  const [before, after] = ["(?<!\\p{sc=Han})", "(?!\\p{sc=Han})"]
  const isLong = characters.length > 2
  return new RegExp(isLong ? `${before}${pattern}|${pattern}${after}` : before + pattern + after, "u").test(opening)
}

/**
 * A single word is mostly the name of an account. Organisations are known by a word in capitals that stands in brackets
 * or after "the" or "at": the WHO, at CERN.
 */
const isOrganisation = (name: string, opening: string) =>
  /^\p{Lu}{2,}$/u.test(name) &&
  new RegExp(`[(（]${name}[)）]|(\\b([Tt]he|at)|\\p{sc=Han}) ?${name}(?!\\p{L})`, "u").test(opening)

const wordsOf = (text: string) =>
  foldLetters(text)
    .replace(/[-‐'’]/g, "")
    .match(/\p{L}+/gu) ?? []

/** Whether the parts of a name are printed side by side, in any order, and at least one of them in full. */
function areTogether(parts: readonly string[], words: readonly string[], places: ReadonlyMap<string, number[]>) {
  // The initial of a second name may be missing.
  const needed = parts.length > 2 ? parts.filter((part) => part.length > 1) : parts
  const isNear = (part: string, place: number) =>
    words
      .slice(Math.max(0, place - parts.length), place + parts.length + 1)
      .some((word) => part.startsWith(word) || (part.length === 1 && word.startsWith(part)))
  return needed
    .filter((part) => part.length > 1)
    .flatMap((part) => places.get(part) ?? [])
    .some((place) => needed.every((part) => isNear(part, place)))
}
