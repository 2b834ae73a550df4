// Parses an XML part into a plain tree. Namespace prefixes are dropped, because each program chooses its own.

import { Parser } from "htmlparser2"

export interface XmlElement {
  name: string
  attributes: Record<string, string | undefined>
  children: XmlElement[]
  text: string
}

/** Returns the root element. */
export function parseXml(xml: string) {
  const document: XmlElement = { name: "", attributes: {}, children: [], text: "" }
  const open = [document]
  const parser = new Parser(
    {
      onopentag(name, given) {
        const attributes = Object.fromEntries(Object.entries(given).map(([key, value]) => [localName(key), value]))
        const element = { name: localName(name), attributes, children: [], text: "" }
        open.at(-1)?.children.push(element)
        open.push(element)
      },
      ontext(text) {
        const element = open.at(-1)
        if (element) element.text += text
      },
      onclosetag: () => void open.pop()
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

export const isTrue = (attribute: string | undefined) => attribute === "1" || attribute === "true"

const localName = (name: string) => name.slice(name.indexOf(":") + 1)
