// Keyboard navigation in the project menu.

import { isComposing } from "#renderer/kit/keyboard.ts"
import { MANAGED_KEY, type PromptProjectController } from "#renderer/session/draft/project/draft-project-controller.ts"

const FOCUSABLE = "a[href], :is(button, input, select, textarea):enabled, [tabindex], [contenteditable=true]"

export function handleSearchKey(event: KeyboardEvent, controller: PromptProjectController) {
  // Otherwise the menu would use letters for its type-ahead, and close when Escape cancels an input method.
  event.stopPropagation()
  if (isComposing(event) || event.altKey || event.metaKey) return
  const option = () => document.getElementById(controller.active())

  switch (event.key) {
    case "ArrowDown":
    case "ArrowUp":
      controller.moveActive(event.key === "ArrowDown" ? 1 : -1)
      option()?.scrollIntoView({ block: "nearest" })
      break
    case "Enter":
      chooseActive(controller, option())
      break
    case "Escape":
      controller.dismiss()
      break
    case "Tab":
      if (!event.shiftKey) option()?.focus()
      else leaveBackwards(controller)
      break
    default:
      return
  }
  event.preventDefault()
}

/** Whether a key typed on an option should go to the search field. The space bar still selects the option. */
export const isSearchText = (event: KeyboardEvent) =>
  !event.ctrlKey && !event.metaKey && (/^\S$/u.test(event.key) || event.key === "Backspace" || isComposing(event))

function chooseActive(controller: PromptProjectController, option: HTMLElement | null) {
  const project = controller.activeProject()
  if (project) return controller.select(project)
  if (controller.active() === MANAGED_KEY) return controller.selectManaged()
  if (controller.servers().length <= 1) return controller.add()
  option?.focus()
  option?.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true, cancelable: true }))
}

function leaveBackwards(controller: PromptProjectController) {
  const isReachable = (element: HTMLElement) =>
    !element.closest('[role="menu"], [data-focus-trap], [inert]') &&
    !element.matches('[tabindex="-1"], [data-action="prompt-project"]') &&
    element.checkVisibility({ visibilityProperty: true })
  controller.closeWithoutFocus()
  const elements = [...document.querySelectorAll<HTMLElement>(FOCUSABLE)]
  elements.findLast(isReachable)?.focus()
}
