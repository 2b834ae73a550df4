// Places the panel of the writing assistant beside its button, and keeps it within the window after the user has moved
// it.

import {
  BUTTON_SIZE,
  type Point,
  positionBesideButton,
  positionWithinWindow
} from "#desktop/workbench/injected/writing/position.ts"

const BUTTON = ".lambrek-writing-dock__fab"
const PANEL = ".lambrek-writing-dock"
const HANDLES = `${PANEL}__header, ${PANEL}__rs`
/** The key under which the product stores the position of its button. */
const STORAGE_KEY = "lambrek.dockPosition"

export function installWritingDock() {
  const { body, documentElement: root } = document
  if (!body || "qvWritingDockBound" in root.dataset) return
  root.dataset["qvWritingDockBound"] = ""
  // The last position seen, kept because the button may be gone from the page while the panel is
  // shown.
  let button: Point | undefined
  let panel: HTMLElement | null = null
  let isMoved = false
  let frame = 0

  // A nonzero frame means a run is pending, so a burst of events leads to one positioning.
  // positionPanel resets it first, which lets later events schedule again.
  const schedule = () => (frame ||= requestAnimationFrame(positionPanel))
  const resizeObserver = new ResizeObserver(schedule)
  const mutationObserver = new MutationObserver((records) => {
    // Style changes elsewhere on the page are ignored, but added or removed nodes count wherever
    // they are, since they may be a new button or panel.
    if (records.some(({ type, target }) => type === "childList" || isPartOfDock(target))) schedule()
  })

  function positionPanel() {
    frame = 0
    findElements()
    // The page has already positioned the panel.
    if (!panel || panel.hasAttribute("data-writing-dock-anchored")) return
    const size = { width: panel.offsetWidth, height: panel.offsetHeight }
    const window = { width: innerWidth, height: innerHeight }
    // A moved panel keeps its own position and is merely clamped. Otherwise the position comes
    // from the button last seen, then the stored point, then the lower left corner.
    const wanted = isMoved
      ? { x: panel.offsetLeft, y: panel.offsetTop }
      : positionBesideButton(button ?? savedPoint() ?? { x: 20, y: innerHeight - BUTTON_SIZE - 20 }, size, window)
    const { x, y } = positionWithinWindow(wanted, size, window)
    setStyle(panel, "left", `${x}px`)
    setStyle(panel, "top", `${y}px`)
    // Drops the records of the two style writes above, which would otherwise schedule another run.
    mutationObserver.takeRecords()
  }

  /** Finds the current elements. The product creates them again each time it switches between button and panel. */
  function findElements() {
    const shownButton = document.querySelector<HTMLElement>(BUTTON)
    if (shownButton) button = { x: shownButton.offsetLeft, y: shownButton.offsetTop }
    const found = document.querySelector<HTMLElement>(PANEL)
    // A visible button or a replaced panel ends the user's move, so the next panel opens beside
    // the button again.
    if (shownButton || found !== panel) isMoved = false
    if (found === panel) return
    if (panel) resizeObserver.unobserve(panel)
    if (found) resizeObserver.observe(found)
    panel = found
  }

  mutationObserver.observe(body, { childList: true, subtree: true, attributeFilter: ["style"] })
  addEventListener("resize", schedule)
  document.addEventListener(
    "mousedown",
    ({ target }) => {
      // Pressing a button inside the header doesn't count as moving. The listener captures, so it
      // runs before handlers on the panel.
      if (target instanceof Element && target.closest(HANDLES) && !target.closest("button")) isMoved = true
    },
    true
  )
  schedule()
}

const isPartOfDock = (node: Node) => node instanceof Element && node.matches(`${BUTTON}, ${PANEL}`)

function setStyle({ style }: HTMLElement, side: "left" | "top", value: string) {
  if (style[side] !== value) style[side] = value
}

function savedPoint(): Point | undefined {
  try {
    const { x, y }: Partial<Point> = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}")
    // Missing coordinates, as in the "{}" fallback, are undefined and so not finite.
    return Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x), y: Number(y) } : undefined
  } catch {
    return undefined
  }
}
