// Reads bibliographic data from a PDF's metadata. Nothing is guessed from the text, but it has to confirm the authors: a
// wrong author in a list of references is worse than a missing one.

import type { Metadata } from "#common/document/pdf.ts"
import { parseXml, type XmlElement } from "#common/document/xml.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { withoutAbsent } from "#common/json.ts"

export interface Work {
  title?: string
  authors?: string[]
  journal?: string
  publisher?: string
  year?: number
  volume?: string
  issue?: string
  /** First and last page, joined by a hyphen, or the article's number. */
  pages?: string
  doi?: string
}

/**
 * `opening` is the text of the first pages. They don't name the secretary who wrote the file, nor the author and title of
 * an embedded figure.
 */
export function workFromMetadata({ info, xmp }: Metadata, opening: string): Work {
  const properties = propertiesOf(xmp)
  const documentInfo = infoByName(info)
  const valuesOf = (name: string) => properties.get(name) ?? []
  const firstValueOf = (...names: string[]) => names.flatMap(valuesOf)[0]
  const subject = parseSubject(documentInfo.get("subject") ?? "")
  const rawTitles = [...valuesOf("title"), documentInfo.get("title") ?? ""]
  const titles = rawTitles.map(cleanTitle).filter(isTitle)
  // Some programs count themselves among the authors.
  const creators = valuesOf("creator").filter((name) => name !== documentInfo.get("creator"))
  const openingLetters = lettersOf(opening)
  const isInOpening = (text: string) => openingLetters.includes(lettersOf(text))
  const areAuthors = (names: readonly string[]) =>
    names.some((name) => isInOpening(longestWordOf(name))) && !isAccount(names, opening)
  const isBook = firstValueOf("aggregationtype") === "book"
  const start = firstValueOf("startingpage")
  const end = firstValueOf("endingpage")
  return withoutAbsent({
    title: titles.find(isInOpening) ?? titles[0],
    authors: [creators, [documentInfo.get("author") ?? ""]].map(namesIn).find(areAuthors),
    journal: isBook ? undefined : (firstValueOf("publicationname") ?? subject.journal),
    publisher: firstValueOf("publisher"),
    year: yearIn(firstValueOf("coverdate", "publicationdate", "coverdisplaydate") ?? subject.year),
    volume: firstValueOf("volume") ?? subject.volume,
    issue: firstValueOf("number") ?? subject.issue,
    pages: firstValueOf("pagerange") ?? (start && end && start !== end ? `${start}-${end}` : start) ?? subject.pages,
    doi: [
      ...["doi", "identifier", "url"].flatMap(valuesOf),
      ...["doi", "wps-articledoi", "subject"].map((name) => documentInfo.get(name) ?? ""),
      // Elsewhere in a title, it belongs to the work that is discussed.
      ...rawTitles.map((title) => IDENTIFIER.exec(title)?.[0] ?? "")
    ]
      .map((text) => /\b10\.\d{4,9}\/[^\s"<>]+/.exec(text)?.[0].replace(/[.,;)\]]+$/, ""))
      .find(Boolean)
  })
}

/** The XMP properties by name, in lower case and without prefix, because programs differ in both. */
function propertiesOf(xmp: string | undefined) {
  const properties = new Map<string, string[]>()
  const add = (name: string, text: string) => {
    const value = collapseSpaces(text)
    // "dc:creator" is an author, and "pdf:Creator" a program.
    if (value && name !== "Creator")
      properties.set(name.toLowerCase(), [...(properties.get(name.toLowerCase()) ?? []), value])
  }
  const root = xmp && parseXml(xmp)
  for (const description of root ? elementsNamed("Description", root) : []) {
    for (const [name, value = ""] of Object.entries(description.attributes)) add(name, value)
    for (const property of description.children) {
      const items = elementsNamed("li", property)
      for (const { text } of items.length > 0 ? items : [property]) add(property.name, text)
    }
  }
  return properties
}

const elementsNamed = (name: string, element: XmlElement): XmlElement[] =>
  element.name === name ? [element] : element.children.flatMap((each) => elementsNamed(name, each))

const infoByName = (info: Metadata["info"]) =>
  new Map([...info].map(([name, text]) => [name.toLowerCase(), collapseSpaces(decodeMetadata(text))]))

const collapseSpaces = (text: string) => text.replace(/\s+/g, " ").trim()

const lettersOf = (text: string) =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\d]/gu, "")

const longestWordOf = (name: string) =>
  name.split(/[\s.,]+/).reduce((longest, word) => (word.length > longest.length ? word : longest))

/** Some Chinese programs write metadata in the system's encoding, which pdf.js decodes as accented letters. */
const decodeMetadata = (text: string) =>
  // oxlint-disable-next-line no-control-regex -- Each character stands for a byte.
  /^[\x00-\xff]*$/.test(text) && /[\x80-\xff]/.test(text) ? decodeAnyEncoding(Buffer.from(text, "latin1")) : text

/** The DOI, or the stamp of arXiv with its subject and date, at the beginning of a title. */
const IDENTIFIER =
  /^(arXiv:\S+( \[[^\]]+\])?( \d{1,2} \p{L}{3} \d{4})?|(doi: ?|https?:\/\/(dx\.)?doi\.org\/)?10\.\d{4,9}\/\S+) ?/iu
/** Some publishers leave the tags of their own format in the title. */
const TAG = /<\/?[a-z]+( \w+="[^"]*")*\/?>/gi

const cleanTitle = (title: string) => title.replace(IDENTIFIER, "").replace(TAG, "")

/** Titles that programs fill in: file names and default titles. */
const NO_TITLE =
  /\.(docx?|pdf|tex|dvi|indd|wps|rtf|pptx?|xlsx?)$|^(Microsoft (Word|PowerPoint)|PowerPoint|untitled|无标题|未命名|新建|文档|幻灯片|标题)/i

/** Titles have at least two words. A single one is mostly a publisher's internal number or name. */
const isTitle = (text: string) =>
  !NO_TITLE.test(text) &&
  (/\p{Script=Han}{2}/u.test(text) ||
    text.split(/[\s:,;()/–—-]+/).filter((word) => /^\p{L}{2,}$/u.test(word)).length > 1)

/** Names of accounts and computers, which office programs fill in as the author. */
const NO_AUTHOR =
  /^(admin(istrator)?|(windows|microsoft|微软|office|mac)?\s*(office )?(user|用户)\s*\d*|author|作者|unknown|未知|anonymous|lenovo|thinkpad|dell|hp|asus|acer|huawei|pc|cnki|中国知网)$/i

const MAIL_ADDRESS = /[\s,，;；(]*\S+@[\w.-]+[>)]?/g

/**
 * A single word is mostly the name of an account. Organisations are known by a word in capitals that stands in brackets
 * or after "the" or "at": the WHO, at CERN.
 */
function isAccount([name = "", ...others]: readonly string[], opening: string) {
  if (others.length > 0 || !/^[\p{sc=Latin}\d_-]+$/u.test(name)) return false
  const isNamed = () =>
    new RegExp(`[(（]${name}[)）]|(\\b([Tt]he|at)|\\p{sc=Han}) ?${name}(?!\\p{L})`, "u").test(opening)
  return !/^\p{Lu}{2,}$/u.test(name) || !isNamed()
}

function namesIn(texts: readonly string[]) {
  // In a single text, a comma can separate authors, or the last name from the first name.
  const names = texts.length === 1 ? splitNames(texts[0]!.replace(MAIL_ADDRESS, "")) : texts
  return names.map(collapseSpaces).filter((name) => /\p{L}/u.test(name) && !NO_AUTHOR.test(name))
}

function splitNames(text: string) {
  if (/[;；、]/.test(text)) return text.split(/[;；、]/)
  const names = text.split(/\s*[,，]\s*(?:and\s+)?|\s+(?:and|&)\s+/)
  const isWhole = (name: string) => /\p{L}.*\s.*\p{L}|^\p{Script=Han}{2,}$/u.test(name.trim())
  if (names.every(isWhole) && !/^[\p{Script=Han}\s]+$/u.test(text)) return names
  return /^\p{Script=Han}{2,4}(\s+\p{Script=Han}{2,4})+$/u.test(text) ? text.split(/\s+/) : [text]
}

/** The formats in which publishers write journal, volume and pages into the subject. */
const SUBJECT_FORMATS = [
  /^(?<journal>\D.*?), (?<volume>\d+)(?:\((?<issue>[^)]+)\))? \((?<year>\d{4})\) (?<pages>[\w-]+)/,
  /^(?<journal>\D.*?) (?<year>\d+)\.(?<volume>\d+):(?<pages>\w+-\w+)$/,
  /^(?<journal>\D[^,]*), (?:doi:|https?:\/\/(?:dx\.)?doi\.org\/)\s*10\./i
]

function parseSubject(subject: string): Partial<Record<"journal" | "volume" | "issue" | "year" | "pages", string>> {
  const found = SUBJECT_FORMATS.map((form) => form.exec(subject)?.groups).find(Boolean) ?? {}
  // These placeholders mean that the work has no pages or volume yet.
  return Object.fromEntries(Object.entries(found).filter(([, text]) => text && !/^(0|null-null)$/.test(text)))
}

function yearIn(text: string | undefined) {
  const year = /(?<!\d)(1[5-9]|20)\d\d(?!\d)/.exec(text ?? "")?.[0]
  return year ? Number(year) : undefined
}
