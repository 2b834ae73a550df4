// Renders Solid components in elements that CodeMirror creates and removes.

import { Facet } from "@codemirror/state"
import type { EditorView } from "@codemirror/view"
import { createRoot, type JSX, type Owner } from "solid-js"
import { insert } from "solid-js/web"

/** The owner whose contexts the components use, for example the language. */
export const controlOwner = Facet.define<Owner | null, Owner | null>({ combine: ([owner]) => owner ?? null })

export function drawControls(view: EditorView, tag: "div" | "span", controls: () => JSX.Element) {
  const dom = document.createElement(tag)
  const destroy = createRoot((dispose) => {
    insert(dom, controls())
    return dispose
  }, view.state.facet(controlOwner))
  return { dom, destroy }
}
