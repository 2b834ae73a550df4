// Parses an XML part into a plain tree. Namespace prefixes are dropped, because each program chooses its own.

import { MarkupParser } from "#common/document/markup.ts"

/** Deeper elements would exceed the stack of all who read the tree. Real documents have some twenty levels. */
const MAX_DEPTH = 1000

export interface XmlElement {
  name: string
  attributes: Record<string, string | undefined>
  children: XmlElement[]
  /** The text directly in this element, without its place among the children. */
  text: string
}

/** Returns the text for some elements, and undefined for those that are read as usual. */
export type TextOverride = (element: XmlElement, inner: () => string) => string | undefined

/** Where an element begins and ends in the XML. */
export interface Place {
  start: number
  end: number
}

/** Returns the root element. */
export function parseXml(xml: string, onElement?: (element: XmlElement, place: Place) => void) {
  const document: XmlElement = { name: "", attributes: {}, children: [], text: "" }
  const openElements = [document]
  const starts: number[] = []
  const parser = new MarkupParser(
    {
      onopentag(name, rawAttributes) {
        if (openElements.length > MAX_DEPTH) throw new Error("The XML is nested too deeply")
        // A thesis has half a million elements, so this makes no lists.
        const attributes: XmlElement["attributes"] = {}
        for (const key in rawAttributes) attributes[localName(key)] = rawAttributes[key]
        const element = { name: localName(name), attributes, children: [], text: "" }
        openElements.at(-1)?.children.push(element)
        openElements.push(element)
        if (onElement) starts.push(parser.startIndex)
      },
      ontext(text) {
        const element = openElements.at(-1)
        if (element) element.text += text
      },
      onclosetag() {
        const element = openElements.pop()!
        onElement?.(element, { start: starts.pop()!, end: parser.endIndex + 1 })
      }
    },
    { xmlMode: true }
  )
  parser.end(xml.replaceAll("\r\n", "\n"))
  return document.children[0]
}

export const child = (parent: XmlElement | undefined, name: string) =>
  parent?.children.find((element) => element.name === name)

export const children = (parent: XmlElement | undefined, name: string) =>
  parent?.children.filter((element) => element.name === name) ?? []

/** Whether a switch of the text's format is on. Without a value, it is. */
export function isOn(properties: XmlElement | undefined, name: string) {
  const property = child(properties, name)
  return property !== undefined && !/^(0|false|off)$/.test(property.attributes["val"] ?? "")
}

export const isTrue = (attribute: string | undefined) => attribute === "1" || attribute === "true"

const localName = (name: string) => name.slice(name.indexOf(":") + 1)
