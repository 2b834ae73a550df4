// Places the panel of the writing assistant beside its button, and keeps it within the window after the user has moved
// it.

import { besideButton, BUTTON_SIZE, type Point, withinWindow } from "#desktop/workbench/injected/writing/position.ts"

const BUTTON = ".lambrek-writing-dock__fab"
const PANEL = ".lambrek-writing-dock"
const HANDLES = `${PANEL}__header, ${PANEL}__rs`
/** The key under which the product stores the position of its button. */
const STORAGE_KEY = "lambrek.dockPosition"

export function installWritingDock() {
  const { body, documentElement: root } = document
  if (!body || "qvWritingDockBound" in root.dataset) return
  root.dataset["qvWritingDockBound"] = ""
  let button: Point | undefined
  let panel: HTMLElement | null = null
  let isMoved = false
  let frame = 0

  const schedule = () => (frame ||= requestAnimationFrame(positionPanel))
  const sizes = new ResizeObserver(schedule)
  const changes = new MutationObserver((records) => {
    if (records.some(({ type, target }) => type === "childList" || isPartOfDock(target))) schedule()
  })

  function positionPanel() {
    frame = 0
    follow()
    // The page has already positioned the panel.
    if (!panel || panel.hasAttribute("data-writing-dock-anchored")) return
    const size = { width: panel.offsetWidth, height: panel.offsetHeight }
    const window = { width: innerWidth, height: innerHeight }
    const wanted = isMoved
      ? { x: panel.offsetLeft, y: panel.offsetTop }
      : besideButton(button ?? savedPoint() ?? { x: 20, y: innerHeight - BUTTON_SIZE - 20 }, size, window)
    const { x, y } = withinWindow(wanted, size, window)
    write(panel, "left", `${x}px`)
    write(panel, "top", `${y}px`)
    changes.takeRecords()
  }

  /** Finds the current elements. The product creates them again each time it switches between button and panel. */
  function follow() {
    const shownButton = document.querySelector<HTMLElement>(BUTTON)
    if (shownButton) button = { x: shownButton.offsetLeft, y: shownButton.offsetTop }
    const found = document.querySelector<HTMLElement>(PANEL)
    if (shownButton || found !== panel) isMoved = false
    if (found === panel) return
    if (panel) sizes.unobserve(panel)
    if (found) sizes.observe(found)
    panel = found
  }

  changes.observe(body, { childList: true, subtree: true, attributeFilter: ["style"] })
  addEventListener("resize", schedule)
  document.addEventListener(
    "mousedown",
    ({ target }) => {
      if (target instanceof Element && target.closest(HANDLES) && !target.closest("button")) isMoved = true
    },
    true
  )
  schedule()
}

const isPartOfDock = (node: Node) => node instanceof Element && node.matches(`${BUTTON}, ${PANEL}`)

function write({ style }: HTMLElement, side: "left" | "top", value: string) {
  if (style[side] !== value) style[side] = value
}

function savedPoint(): Point | undefined {
  try {
    const { x, y }: Partial<Point> = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}")
    return Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x), y: Number(y) } : undefined
  } catch {
    return undefined
  }
}
