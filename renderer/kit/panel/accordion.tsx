import { Accordion as Base } from "@kobalte/core/accordion"
import { marked, slot } from "#renderer/kit/part.ts"
import "./accordion.css"

/** Collapsible items in one frame. */
export const Accordion = Object.assign(marked(Base, { "data-component": "accordion" }), {
  Item: marked(Base.Item, slot("accordion-item")),
  Header: marked(Base.Header, slot("accordion-header")),
  Trigger: marked(Base.Trigger, slot("accordion-trigger")),
  Content: marked(Base.Content, slot("accordion-content"))
})

/** Stays visible at "--sticky-accordion-top" plus "--sticky-accordion-offset" while its item scrolls beneath it. */
export const StickyAccordionHeader = marked(Accordion.Header, { "data-component": "sticky-accordion-header" })
