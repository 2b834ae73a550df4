// The styles of a Word document, which inherit from each other.

import { child, children, type XmlElement } from "#common/document/xml.ts"

/** Word allows fewer. */
const MAX_CHAIN = 50

export type Styles = (id: string | undefined) => readonly XmlElement[]

/** Returns a function for a style and those that it is based on, the nearest first. */
export function readStyles(root: XmlElement | undefined): Styles {
  const styles = new Map(children(root, "style").map((style) => [style.attributes["styleId"], style]))
  const find = (id: string | undefined) => (id === undefined ? undefined : styles.get(id))
  return (id) => {
    const chain = new Set<XmlElement>()
    let style = find(id)
    // In a damaged file, styles can be based on each other.
    while (style && !chain.has(style) && chain.size < MAX_CHAIN) {
      chain.add(style)
      style = find(valueOf(style, "basedOn"))
    }
    return [...chain]
  }
}

/** Returns the value of a property, or undefined if the element doesn't set it. */
export const valueOf = (element: XmlElement | undefined, property: string) =>
  child(element, property)?.attributes["val"]
