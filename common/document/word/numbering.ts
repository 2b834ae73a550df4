// Counts the paragraphs of lists and the numbered headings of a Word document.

import { formatNumber } from "#common/document/word/number-formats.ts"
import { type Styles, valueOf } from "#common/document/word/styles.ts"
import { child, children, isOn, type XmlElement } from "#common/document/xml.ts"

/** Word's lists have nine levels. A damaged file can name any number. */
const LEVELS = 9
/** The most characters in front of a paragraph. */
const MAX_LENGTH = 255

interface List {
  id: string
  /** Lists with the same definition go on counting where the other has stopped. */
  definition: XmlElement
  overrides: readonly XmlElement[]
}

/** Returns a function that must be called for each paragraph in order, and returns its number as it is printed. */
export function createNumbering(root: XmlElement | undefined, styles: Styles) {
  const lists = new Map(children(root, "num").map((list) => [list.attributes["numId"], list]))
  const definitions = new Map(children(root, "abstractNum").map((each) => [each.attributes["abstractNumId"], each]))
  const countersOf = new Map<XmlElement, (number | undefined)[]>()
  const startedLists = new Set<string>()

  function findList(id: string | undefined, isLinked = false): List | undefined {
    const list = lists.get(id)
    const definition = definitions.get(valueOf(list, "abstractNumId"))
    if (id === undefined || !definition) return undefined
    const link = valueOf(definition, "numStyleLink")
    const linkedID = link && !isLinked && valueOf(child(child(styles(link)[0], "pPr"), "numPr"), "numId")
    return (linkedID && findList(linkedID, true)) || { id, definition, overrides: children(list, "lvlOverride") }
  }

  function count(list: List, level: number) {
    const counters = countersOf.get(list.definition) ?? []
    countersOf.set(list.definition, counters)
    if (!startedLists.has(list.id)) {
      for (let each = 0; each < LEVELS; each++)
        if (child(overrideOf(list, each), "startOverride")) counters[each] = undefined
      startedLists.add(list.id)
    }
    // A level that was left out counts too: after 1.1 comes 2.
    for (let upper = 0; upper < level; upper++) counters[upper] ??= startOf(list, upper)
    counters[level] = (counters[level] ?? startOf(list, level) - 1) + 1
    for (let deeper = level + 1; deeper < counters.length; deeper++) {
      const restart = valueOf(levelOf(list, deeper), "lvlRestart")
      if (restart === undefined || level < Number(restart)) counters[deeper] = undefined
    }
    return counters
  }

  return (paragraph: XmlElement) => {
    const { id, level } = findPlace(paragraph, styles, (id) => findList(id)?.definition)
    const list = findList(id)
    const definition = list && level < LEVELS && levelOf(list, level)
    if (!definition) return ""
    const counters = count(list, level)
    const format = valueOf(definition, "numFmt") ?? "decimal"
    const pattern = (valueOf(definition, "lvlText") ?? "").slice(0, MAX_LENGTH)
    // The fonts of bullets use letters and private characters for their signs.
    if (format === "bullet") return /^[\p{Co}\p{L}]$/u.test(pattern) ? "•" : pattern
    const isLegal = isOn(definition, "isLgl")
    const number = pattern.replace(/%([1-9])/g, (_, place: string) => {
      const index = Number(place) - 1
      const own = valueOf(levelOf(list, index), "numFmt") ?? "decimal"
      return formatNumber(counters[index] ?? startOf(list, index), isLegal ? "decimal" : own)
    })
    return number.slice(0, MAX_LENGTH)
  }
}

/** Finds a paragraph's list and level, which its style may set. The list "0" is none. */
function findPlace(paragraph: XmlElement, styles: Styles, definitionOf: (id: string) => XmlElement | undefined) {
  const properties = child(paragraph, "pPr")
  const own = child(properties, "numPr")
  const inherited = styles(valueOf(properties, "pStyle"))
  const settings = inherited.map((style) => child(child(style, "pPr"), "numPr"))
  const ownID = valueOf(own, "numId")
  const id = ownID ?? settings.map((each) => valueOf(each, "numId")).find(Boolean)
  const levels = ownID === undefined && id !== undefined ? children(definitionOf(id), "lvl") : []
  const linked = inherited
    .map(({ attributes }) => levels.find((level) => valueOf(level, "pStyle") === attributes["styleId"]))
    .find(Boolean)
  const level =
    valueOf(own, "ilvl") ?? linked?.attributes["ilvl"] ?? settings.map((each) => valueOf(each, "ilvl")).find(Boolean)
  return { id, level: Number(level ?? 0) }
}

const isLevel = ({ attributes }: XmlElement, level: number) => Number(attributes["ilvl"]) === level

const overrideOf = ({ overrides }: List, level: number) => overrides.find((each) => isLevel(each, level))

const levelOf = (list: List, level: number) =>
  child(overrideOf(list, level), "lvl") ?? children(list.definition, "lvl").find((each) => isLevel(each, level))

const startOf = (list: List, level: number) =>
  Number(valueOf(overrideOf(list, level), "startOverride") ?? valueOf(levelOf(list, level), "start") ?? 0)
