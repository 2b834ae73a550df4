import type { LinePlace } from "#renderer/content/file/props.ts"
import "./gutter.css"

/** The "+" button that the viewer moves to the line under the pointer. */
export function createHoverCommentUtility(input: {
  label: string
  getHoveredLine: () => LinePlace | undefined
  onSelect: (line: LinePlace) => void
}) {
  const button = Object.assign(document.createElement("button"), { type: "button", textContent: "+" })
  button.dataset["component"] = "line-comment-add"
  button.ariaLabel = button.title = input.label

  button.addEventListener("pointerdown", suppressEvent)
  button.addEventListener("mousedown", suppressEvent)
  button.addEventListener("click", (event) => {
    suppressEvent(event)
    const line = input.getHoveredLine()
    if (line) input.onSelect(line)
  })
  return button
}

/** Prevents the button from starting a selection or taking the focus. */
function suppressEvent(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}
