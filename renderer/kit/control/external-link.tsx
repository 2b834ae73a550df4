import type { ComponentProps } from "solid-js"
import "./external-link.css"

/** A link that opens in the user's browser. */
export const ExternalLink = (props: ComponentProps<"a">) => (
  <a data-component="external-link" target="_blank" rel="noopener noreferrer" {...props} />
)
