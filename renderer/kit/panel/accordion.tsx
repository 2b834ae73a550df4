import { Accordion as Base } from "@kobalte/core/accordion"
import { slot, withAttributes } from "#renderer/kit/part.ts"
import "./accordion.css"

/** Collapsible items in one frame. */
export const Accordion = Object.assign(withAttributes(Base, { "data-component": "accordion" }), {
  Item: withAttributes(Base.Item, slot("accordion-item")),
  Header: withAttributes(Base.Header, slot("accordion-header")),
  Trigger: withAttributes(Base.Trigger, slot("accordion-trigger")),
  Content: withAttributes(Base.Content, slot("accordion-content"))
})

/** Stays visible at "--sticky-accordion-top" plus "--sticky-accordion-offset" while its item scrolls beneath it. */
export const StickyAccordionHeader = withAttributes(Accordion.Header, { "data-component": "sticky-accordion-header" })
