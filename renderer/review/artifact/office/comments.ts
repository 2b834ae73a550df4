import styles from "./comments.css?raw"

const SMALLEST_PX = 12
const STEP = 0.95
/** The last is for pages at an eighth of their size. */
const STEPS = 40

/** A frame without scripts can tell how small it is drawn only by how dense its pixels are, compared with the page's. */
export function commentStyles() {
  const sizes = Array.from({ length: STEPS }, (_, step) => {
    const density = (STEP ** step * devicePixelRatio * 0.999).toFixed(4)
    return `@media (max-resolution: ${density}dppx) { :root { --smallest: ${(SMALLEST_PX / STEP ** (step + 1)).toFixed(2)}px } }`
  })
  return [styles, ...sizes].join("\n")
}
