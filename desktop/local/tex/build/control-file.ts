// Biber runs parts of its control file, and of the bibliography, as Perl code, and reads any bibliography on this computer.
// A document can write the control file, so this keeps commands and foreign files out of it.

import { isUtf8 } from "node:buffer"
import { join, resolve, sep } from "node:path"
import { child, parseXml, type XmlElement } from "#common/document/xml.ts"
import { escapeHtml } from "#common/text/html.ts"
import { DocumentFailure, FAILURES } from "#desktop/local/tex/failure.ts"
import type { Origin } from "#desktop/local/tex/paths.ts"

/** Without a brace or a backslash, a text can't end the Perl string that it is put into. */
const PLAIN = /^[^{}\\]*$/
/**
 * Plain text, escaped characters, and "$1" to "$9". Perl would run "@{…}", and the index in "$1[…]". Biber puts other text
 * in the place of "$MAPLOOP", even if it is escaped.
 */
const REPLACEMENT = /^(?:[^\\"$@]|\\(?!\$MAP).|\$[1-9](?!\[|\{|->))*$/s

/** The attributes that become Perl code, by element and name. */
const ATTRIBUTES: Record<string, Record<string, RegExp>> = {
  map_step: { map_replace: REPLACEMENT },
  datasource: { type: /^file$/, datatype: /^(bibtex|biblatexml)$/ },
  citekey: { order: /^-?\d*$/, intorder: /^-?\d*$/ },
  citekeycount: { count: /^\d*$/ },
  sort: { locale: /^[\w-]*$/ },
  sortitem: { pad_char: PLAIN }
}

/** The options that biblatex sets. Others name files that Biber writes. */
const OPTION = /^((in|out)put_encoding|debug|min(cross|x)refs|sort(case|upper))$/

/** Biber sorts by these as they are. It removes all braces from texts and names. */
const RAW_FIELD =
  /^(presort|entry(key|type)|(int)?citeorder|citecount|editor[abc]type|label(alpha|name|title|year|month|day))$/
/** Too short for a command: the shortest way to run one is "}.qx{w". */
const MAX_RAW_LENGTH = 5

/**
 * Returns a control file with which Biber can't run a command, or throws if that would change the document. Also throws if
 * a bibliography is outside the project, which is in `root`. `directory` is the working directory.
 */
export function secureControlFile(bytes: Buffer, { root: projectRoot, directory }: Origin) {
  const root = parseXml(bytes.toString(isUtf8(bytes) ? "utf8" : "latin1"))
  if (!root) return ""
  const elements = withDescendants(root)
  elements.forEach(requireHarmless)
  for (const { text } of elements.filter(({ name }) => name === "datasource"))
    if (!isInProject(text, join(projectRoot, directory), projectRoot))
      throw new DocumentFailure(FAILURES.outside(`Cannot find '${text}'`, text))
  const cleanFields = fieldsWithoutBraces(elements)
  for (const element of elements) {
    if (element.name === "options" && element.attributes["component"] === "biber")
      element.children = element.children.filter((option) => OPTION.test(child(option, "key")?.text ?? ""))
    if (element.name === "sortingtemplate")
      element.children = element.children.flatMap((sort) => limitRawItems(sort, cleanFields))
  }
  return toXml(root)
}

const withDescendants = (element: XmlElement): XmlElement[] => [element, ...element.children.flatMap(withDescendants)]

function requireHarmless({ name, attributes, text }: XmlElement) {
  const values = Object.entries(ATTRIBUTES[name] ?? {}).map(([key, pattern]) => [attributes[key], pattern] as const)
  // A literal part of the names by which the bibliography is sorted.
  if (name === "part") values.push([text, PLAIN])
  for (const [value, pattern] of values)
    if (value !== undefined && !pattern.test(value)) throw new DocumentFailure(FAILURES.perlCode(value))
}

/** Biber also takes patterns, in which braces contain alternatives, and "~zhang" is a home folder. */
const isInProject = (pattern: string, workingDirectory: string, root: string) =>
  pattern
    .split(/[{},]/)
    .every((path) => !path.startsWith("~") && resolve(workingDirectory, path).startsWith(root + sep))

function fieldsWithoutBraces(elements: readonly XmlElement[]) {
  const declared = elements.filter(({ name, attributes }) => name === "field" && attributes["datatype"])
  const isClean = ({ attributes: { fieldtype, datatype = "" }, text }: XmlElement) =>
    !RAW_FIELD.test(text) && (/^(literal|key)$/.test(datatype) || (fieldtype === "list" && datatype === "name"))
  const rawFields = new Set(declared.filter((field) => !isClean(field)).map(({ text }) => text))
  return new Set(declared.map(({ text }) => text).filter((name) => !rawFields.has(name)))
}

/** Of a label, the end follows as a second criterion, so that "KLM+98" and "KLM+99" keep their order. */
function limitRawItems(sort: XmlElement, cleanFields: ReadonlySet<string>) {
  const isShort = (width: string | undefined) => Number(width) > 0 && Number(width) <= MAX_RAW_LENGTH
  const isRaw = ({ attributes: { literal, substring_width }, text }: XmlElement) =>
    !(PLAIN.test(text) && (literal === "1" || cleanFields.has(text))) && !isShort(substring_width)
  const limitedTo = (side: string, order: string): XmlElement => ({
    ...sort,
    attributes: { ...sort.attributes, order },
    children: sort.children.map((item) => {
      const limit = isRaw(item) && { substring_width: `${MAX_RAW_LENGTH}`, substring_side: side }
      // A child element would count as an attribute.
      return { ...item, attributes: { ...item.attributes, ...limit }, children: [] }
    })
  })
  const { order = "0" } = sort.attributes
  const hasLabel = sort.children.some((item) => item.text === "labelalpha" && isRaw(item))
  return [limitedTo("left", order), ...(hasLabel ? [limitedTo("right", `${order}.5`)] : [])]
}

function toXml({ name, attributes, children, text }: XmlElement): string {
  // Biber would take an attribute named "content" for the text between the tags.
  const given = Object.entries(attributes).filter(([key]) => key !== "content")
  const tag = [name, ...given.map(([key, value = ""]) => `${key}="${escapeHtml(value)}"`)].join(" ")
  return `<${tag}>${children.length > 0 ? children.map(toXml).join("\n") : escapeHtml(text)}</${name}>`
}
