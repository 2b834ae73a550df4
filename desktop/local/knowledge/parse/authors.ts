// Finds a work's authors in the metadata. Programs fill in the owner of the computer, and templates their own author, so
// only names that are printed on the first pages count, and only if these have no others: one of four authors is wrong in a
// list of references.

import { hasOtherAuthors } from "#desktop/local/knowledge/parse/co-authors.ts"
import { foldLetters, lettersOf } from "#desktop/local/knowledge/parse/letters.ts"
import { INSTITUTION, isChinese, isPerson, wordsOf } from "#desktop/local/knowledge/parse/person.ts"

interface Printed {
  title: string | undefined
  /** The text of the first pages. */
  opening: string
  pages: readonly string[]
}

/** A candidate is a list of names, or a single text with all of them. */
export function findAuthors(candidates: readonly (readonly string[])[], { title, opening, pages }: Printed) {
  const isPrinted = makePrintTest(opening)
  for (const texts of candidates) {
    const entries = (texts.length === 1 ? splitNames(texts[0]!) : texts).map(cleanName)
    if (entries.some((entry) => NO_PERSON.test(entry))) continue
    const names = entries.filter(isName)
    const authors = names.filter(isPrinted)
    // What is not printed at the end is mostly an address.
    const isDoubtful =
      authors.length === 0 ||
      authors[0] !== names[0] ||
      names.some((name) => !isPrinted(name) && isPerson(name) && !ABBREVIATION.test(name))
    if (!isDoubtful && !hasOtherAuthors(authors, opening, title) && !hasStamp(authors, pages)) return authors
  }
  return undefined
}

/** Braces and measures from LaTeX, what stands for others, and companies. */
const NO_PERSON =
  /[{}\\]|\bet al\b|等$|\d(?:pt|em|ex|[cm]m)(?![a-z])|(?:\b(?:inc|ltd|llc|gmbh|corp|co|company|group|limited)\.?|公司|集团|书店|商店|网店)$/iu

/** Begins the names of places of work, such as "ETH Zurich". */
const ABBREVIATION = /^[A-Z]{2,3} /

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
    // The quotation marks of LaTeX.
    .replace(/``(.*?)''/g, "“$1”")
    .replace(/^.*\bby\s|\s*[(（<[].*?[)）>\]]|\s[—–]\s.*/g, "")
    .replace(/\s+/g, " ")
    .trim()

const isName = (name: string) => /\p{L}{2}/u.test(name) && !NO_NAME.test(name) && !INSTITUTION.test(name)

/** What office programs and archives fill in, and what can be printed too. */
const NO_NAME = /^(author|作者|中国|cnki|中国知网|.*(user|用户|admin\w*))$/i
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
