import type { LinePlace } from "#renderer/review/file/props.ts"
import "./gutter.css"

/** The "+" that the viewer moves to the line under the pointer. */
export function createHoverCommentUtility(input: {
  label: string
  getHoveredLine: () => LinePlace | undefined
  onSelect: (line: LinePlace) => void
}) {
  const button = Object.assign(document.createElement("button"), { type: "button", textContent: "+" })
  button.dataset["component"] = "line-comment-add"
  button.ariaLabel = button.title = input.label

  // On the button itself the viewer may no longer know a line.
  let line: LinePlace | undefined
  const remember = () => (line = input.getHoveredLine() ?? line)

  /** Neither a selection begins nor does the focus move. */
  function take(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    remember()
  }

  button.addEventListener("pointerenter", remember)
  button.addEventListener("pointermove", remember)
  button.addEventListener("pointerdown", take)
  button.addEventListener("mousedown", take)
  button.addEventListener("click", (event) => {
    take(event)
    if (line) input.onSelect(line)
  })
  return button
}
