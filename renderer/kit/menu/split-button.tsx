// A button for the usual action, joined with a button that opens a menu of alternatives.

import type { ComponentProps } from "solid-js"
import "./split-button.css"

export const SplitButtonV2 = (props: ComponentProps<"div">) => (
  <div role="group" data-component="split-button-v2" {...props} />
)

export const SplitButtonV2Action = (props: ComponentProps<"button">) => (
  <button type="button" data-component="split-button-v2-action" {...props} />
)

export const SplitButtonV2MenuTrigger = (props: ComponentProps<"button">) => (
  <button type="button" data-component="split-button-v2-menu-trigger" {...props} />
)
