// Finds a work's authors in the metadata. Programs fill in the owner of the computer, and templates their own author, so
// only names that are printed on the first pages count, and only if these have no others: one of four authors is wrong in a
// list of references.

import { escapePattern } from "#common/text/escape-pattern.ts"
import { foldLetters, lettersOf } from "#desktop/local/knowledge/parse/letters.ts"

/**
 * A candidate is a list of names, or a single text with all of them. `opening` is the text of the first of the `pages`.
 */
export function findAuthors(candidates: readonly (readonly string[])[], opening: string, pages: readonly string[]) {
  const isPrinted = makePrintTest(opening)
  for (const texts of candidates) {
    const entries = (texts.length === 1 ? splitNames(texts[0]!) : texts).map(cleanName)
    if (entries.some((entry) => NO_PERSON.test(entry))) continue
    const names = entries.filter(isName)
    const printed = names.filter(isPrinted)
    // The text of the page may lack some letters of the others.
    const isWhole = printed.length * 3 > names.length * 2
    // Without its first author, a list is wrong. What is not printed at its end is mostly an address.
    if (!isWhole && (printed.length === 0 || printed[0] !== names[0])) continue
    const authors = isWhole ? names : printed
    if (!hasOtherNames(authors, opening) && !hasStamp(authors, pages)) return authors
  }
  return undefined
}

/** Braces and measures from LaTeX, what stands for others, and companies. */
const NO_PERSON =
  /[{}\\]|\bet al\b|等$|\d(?:pt|em|ex|[cm]m)(?![a-z])|(?:\b(?:inc|ltd|llc|gmbh|corp|co|company|group|limited)\.?|公司|集团|书店|商店|网店)$/iu

const MIN_PAGES = 4
const MAX_PAGES = 20
/** Authors can be in the heading of every other page. */
const MAX_SHARE = 0.6

/** Shops and archives print their name onto every page. */
function hasStamp(names: readonly string[], pages: readonly string[]) {
  const first = pages.slice(0, MAX_PAGES).map(foldLetters)
  const isStamp = (name: string) => {
    const pattern = new RegExp(`(?<!\\p{L})${wordsOf(name).join("\\P{L}*")}(?!\\p{L})`, "u")
    return first.filter((page) => pattern.test(page)).length > first.length * MAX_SHARE
  }
  return first.length >= MIN_PAGES && names.some(isStamp)
}

/** Most Chinese have one of these surnames. It tells a name from other words of two characters. */
const SURNAME =
  "[王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗郑梁谢宋唐许韩冯邓曹彭曾肖田董袁潘于蒋蔡余杜叶程苏魏吕丁任沈姚卢姜崔钟谭陆汪范金石廖贾夏韦付方白邹孟熊秦邱江尹薛闫段雷侯龙史陶黎贺顾毛郝龚邵万钱严覃武戴莫孔向汤張劉陳楊黃趙吳孫馬鄭梁謝許韓馮鄧蕭葉蘇呂盧鐘譚陸範賈鄒閻龍陶賀顧龔萬錢嚴湯]"
/** The numbers of the affiliations on the page: "周岚^{1,2}". */
const PRINTED_MARKS = "(?:\\^?\\{[^}]*\\}|\\^?[\\p{N}*∗†‡§¶])*"
const CHINESE_NAME = `(?<!\\p{sc=Han})${SURNAME} ?\\p{sc=Han}{1,2}(?!\\p{sc=Han})`
const LATIN_NAME = "\\p{Lu}[\\p{L}.'’-]*(?: \\p{Lu}[\\p{L}.'’-]*){1,3}(?!\\p{L}|,? (?:Inc|Ltd|LLC|Corp|Co|GmbH)\\b)"
const CHINESE_SEPARATOR = "[ \\t，,、;；·]+"
const LATIN_SEPARATOR = "(?:,?\\s*(?:[,;&·\\t]|\\b(?:and|with)\\b)\\s*|,\\s*)"

/** What stands beside an author in place of another one. */
const NO_NEIGHBOUR =
  /\b(road|street|avenue|new york|hong kong|los angeles|san francisco|united|kingdom|states|china|germany|labs?|research|cent(er|re)|team|professor|dr|lecturer|fellow|student|member|editor|version|revised)\b/iu

/** Behind their names there is mostly a title. */
const ORGANISATION =
  /\b(bureau|society|agency|ministry|organi[sz]ation|association|committee|commission|council|team)\b/i

/** The end of the part of a title page that names the authors. */
const TITLE_END =
  /^\s*(?:\d[\d.]*\s+)?(?:abstract|summary|introduction|contents|key ?words|摘\s*要|关\s*键\s*词|引\s*言|前\s*言|目\s*录)/imu
const MAX_TITLE_LENGTH = 3000

/** Whether the title page names more authors than these. */
function hasOtherNames(names: readonly string[], opening: string) {
  const known = new Set(names.flatMap(partsOf))
  const isOther = (neighbour: string | undefined) =>
    neighbour !== undefined &&
    !INSTITUTION.test(neighbour) &&
    !NO_NEIGHBOUR.test(neighbour) &&
    partsOf(neighbour).some((part) => part.length > 1 && !known.has(part))
  const title = opening.slice(0, TITLE_END.exec(opening)?.index).slice(0, MAX_TITLE_LENGTH)
  return (
    hasMoreAddresses(known, names.length, title) ||
    names.some((name) => !ORGANISATION.test(name) && neighboursOf(name, opening).some(isOther)) ||
    namesInLines(title, names).some(isOther)
  )
}

/** A short Chinese name can have a blank in it. */
const partsOf = (name: string) => wordsOf(isChinese(name) ? name.replace(/\s/g, "") : name)

const MAIL_USERS = /(?:\{([^{}@]+)\}|([\w.+-]+(?:,[\w.+-]+)*)) ?@[\w-]+\.\w/g

/** Each author has an address at most. Some lists join theirs: "{lzhou, yhe}@a.edu". */
function hasMoreAddresses(known: ReadonlySet<string>, count: number, title: string) {
  const lists = Array.from(title.matchAll(MAIL_USERS), ([, braced, plain]) => braced ?? plain!)
  const users = new Set(
    lists.flatMap((list) =>
      list
        .toLowerCase()
        .split(/[\s,;|]+/)
        .filter(Boolean)
    )
  )
  const isKnown = (user: string) => [...known].some((word) => word.length > 1 && user.includes(word))
  return users.size > count && ![...users].every(isKnown)
}

/** Returns the names beside the first place of a name. The first name may be shortened there: "L. Zhou". */
function neighboursOf(name: string, opening: string) {
  const [other, separator] = isChinese(name) ? [CHINESE_NAME, CHINESE_SEPARATOR] : [LATIN_NAME, LATIN_SEPARATOR]
  // Without a comma between them, names go on to the end of the line.
  const behind = `${separator}(${other}|et al)| (${other})${PRINTED_MARKS}$`
  const pattern = `(?:(${other})${PRINTED_MARKS}${separator})?${patternOf(name)}${PRINTED_MARKS}(?:${behind})?`
  return new RegExp(pattern, "mu").exec(opening)?.slice(1) ?? []
}

function patternOf(name: string) {
  if (isChinese(name)) return [...name.replace(/\s/g, "")].join("\\s*")
  const words = name.split(/[\s.]+/).filter(Boolean)
  const shortened = (word: string) => `${escapePattern(word[0]!)}[\\p{L}.]*\\s*`
  return words.map((word, index) => (words[index + 1] ? shortened(word) : escapePattern(word))).join("")
}

/** Returns the names that have a line of their own, as those of the authors have, and their institution below it. */
function namesInLines(title: string, names: readonly string[]) {
  const lines = title.split("\n").map((line) => line.trim())
  const firstName = new RegExp(`^${patternOf(names[0]!)}${PRINTED_MARKS}$`, "u")
  const first = lines.findIndex((line) => firstName.test(line))
  if (first < 0) return []
  if (isChinese(names[0]!)) return lines.slice(first + 1, first + 2).filter((line) => CHINESE_LINE.test(line))
  const isInstitution = (line = "") => INSTITUTION.test(line) || NO_NEIGHBOUR.test(line)
  return lines.filter(
    (line, index) =>
      index > first && LATIN_LINE.test(line) && isInstitution(lines[first + 1]) && isInstitution(lines[index + 1])
  )
}

const LATIN_LINE = new RegExp(`^${LATIN_NAME}${PRINTED_MARKS}$`, "u")
/** Places can have such names too. */
const CHINESE_LINE = new RegExp(`^${SURNAME}\\p{sc=Han}{2}(?<![庄口山州市县])${PRINTED_MARKS}$`, "u")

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
