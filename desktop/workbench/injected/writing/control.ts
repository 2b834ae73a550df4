// A button that the desktop adds to a writing page.

const ICONS = { chevron: "m6 15 6-6 6 6", cross: "M6 6l12 12M18 6 6 18" }
/**
 * Clockwise degrees applied to one upward chevron, so a single path serves four directions: "down"
 * is the same drawing turned by 180.
 */
const TURNS = { up: 0, right: 90, down: 180, left: 270 }

export type Icon = keyof typeof TURNS | "cross"

export function control(name: string, label: string, icon: Icon) {
  const button = document.createElement("button")
  // Without this type, a button inside a form would submit it.
  button.type = "button"
  button.className = `qv-control ${name}`
  button.ariaLabel = button.title = label
  button.append(picture(icon))
  return button
}

function picture(icon: Icon) {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg")
  // SVG elements need their namespace; createElement would give unknown HTML elements that draw
  // nothing.
  const path = document.createElementNS("http://www.w3.org/2000/svg", "path")
  const attributes = { viewBox: "0 0 24 24", fill: "none", stroke: "currentColor", "stroke-width": "1.75" }
  for (const [name, value] of Object.entries(attributes)) svg.setAttribute(name, value)
  svg.ariaHidden = "true"
  // The cross has no entry in TURNS.
  if (icon !== "cross") svg.style.rotate = `${TURNS[icon]}deg`
  path.setAttribute("d", icon === "cross" ? ICONS.cross : ICONS.chevron)
  svg.append(path)
  return svg
}
