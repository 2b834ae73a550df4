// A button for the usual action, joined with a button that opens a menu of alternatives.

import type { ComponentProps } from "solid-js"
import "./split-button.css"

export const SplitButton = (props: ComponentProps<"div">) => (
  <div role="group" data-component="split-button-v2" {...props} />
)

export const SplitButtonAction = (props: ComponentProps<"button">) => (
  <button type="button" data-component="split-button-v2-action" {...props} />
)

export const SplitButtonMenuTrigger = (props: ComponentProps<"button">) => (
  <button type="button" data-component="split-button-v2-menu-trigger" {...props} />
)
