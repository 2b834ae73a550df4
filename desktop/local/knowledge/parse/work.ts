// Reads bibliographic data from a PDF's metadata. Nothing is guessed from the text, but it has to confirm the title and the
// authors: wrong ones in a list of references are worse than missing ones.

import type { Metadata } from "#common/document/pdf/pdf.ts"
import { parseXml, type XmlElement } from "#common/document/xml.ts"
import { guess } from "#common/encoding/encoding.ts"
import { withoutAbsent } from "#common/json.ts"
import { findAuthors } from "#desktop/local/knowledge/parse/authors.ts"
import { findTitle, IDENTIFIER } from "#desktop/local/knowledge/parse/title.ts"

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

/** Covers of archives, the title page and its back. */
const OPENING_PAGES = 3

/**
 * `pages` are the text. The first ones don't name the secretary who wrote the file, nor the author and title of
 * its template or an embedded figure.
 */
export function workFromMetadata({ info, xmp }: Metadata, pages: readonly string[]): Work {
  const opening = pages.slice(0, OPENING_PAGES).join("\n")
  const properties = propertiesOf(xmp)
  const documentInfo = infoByName(info)
  const valuesOf = (name: string) => properties.get(name) ?? []
  const firstValueOf = (...names: string[]) => names.flatMap(valuesOf)[0]
  const subject = parseSubject(collapseSpaces(documentInfo.get("subject") ?? ""))
  const rawTitles = [...valuesOf("title"), collapseSpaces(documentInfo.get("title") ?? "")]
  // Some programs count themselves among the authors.
  const creators = valuesOf("creator").filter((name) => name !== collapseSpaces(documentInfo.get("creator") ?? ""))
  const isBook = firstValueOf("aggregationtype") === "book"
  const start = firstValueOf("startingpage")
  const end = firstValueOf("endingpage")
  const title = findTitle(rawTitles, opening)
  return withoutAbsent({
    title,
    authors: findAuthors([creators, [documentInfo.get("author") ?? ""]], { title, opening, pages }),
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
  new Map([...info].map(([name, text]) => [name.toLowerCase(), decodeMetadata(text)]))

const collapseSpaces = (text: string) => text.replace(/\s+/g, " ").trim()

/**
 * Some Chinese programs write metadata in the system's encoding, which pdf.js decodes as accented letters. A name such as
 * "Lück" can be read both ways, and has been decoded correctly.
 */
function decodeMetadata(text: string) {
  // oxlint-disable-next-line no-control-regex -- Each character stands for a byte.
  if (!/^[\x00-\xff]*$/.test(text) || !/[\x80-\xff]/.test(text)) return text
  const bytes = Buffer.from(text, "latin1")
  const { encoding, other } = guess(bytes)
  return encoding === "windows-1252" || other === "windows-1252" ? text : new TextDecoder(encoding).decode(bytes)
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
