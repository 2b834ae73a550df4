import styles from "./comments.css?raw"

const MIN_FONT_PX = 12
const STEP = 0.95
/** The last step is for pages drawn at an eighth of their size. */
const STEPS = 40

/**
 * Keeps comments readable however small the page is drawn. A frame without scripts can detect its zoom only by its
 * pixel density, compared with the page's.
 */
export function commentStyles() {
  const sizes = Array.from({ length: STEPS }, (_, step) => {
    const density = (STEP ** step * devicePixelRatio * 0.999).toFixed(4)
    return `@media (max-resolution: ${density}dppx) { :root { --smallest: ${(MIN_FONT_PX / STEP ** (step + 1)).toFixed(2)}px } }`
  })
  return [styles, ...sizes].join("\n")
}
