// Detects CAPTCHAs. The panel runs this every few seconds, so the cheap text comparison comes first, and layout and
// styles are read only for matching elements.

import type { VerificationReading } from "#common/bridge/browser.ts"
import {
  attribute,
  boxOf,
  collapseWhitespace,
  elementAt,
  findAll,
  isElement,
  rawText,
  rectsOf,
  tagOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"
import { isHidden } from "#desktop/workbench/injected/research/visible.ts"

const WORDS = /captcha|turnstile|geetest|人机验证|安全验证|滑动验证|拖动滑块|验证码/i
const DIALOG = "dialog, [role=dialog], [role=alert], [role=alertdialog]"
const CANDIDATES = `iframe, ${DIALOG}, input, [id], [class]`
const ATTRIBUTES = ["id", "class", "title", "placeholder", "aria-label"]
/**
 * Bounds the time on a huge page: candidates after the first 10,000 in document order are not
 * tested.
 */
const MAX_ELEMENTS = 10_000
const MAX_REPORTED = 8
const MAX_TEXT = 1000
const MAX_LABEL = 180

/**
 * Tests the elements in document order and stops at eight hits. A wrapper and the frame in it can
 * both match, and are then reported separately. Only the top document is searched, so the bounds
 * are relative to its viewport.
 */
export function verificationHints(): VerificationReading {
  const dialogs = new Set(findAll(DIALOG))
  const candidates = []
  const elements = findAll(CANDIDATES)
  for (let index = 0; index < Math.min(elements.length, MAX_ELEMENTS); index++) {
    const element = elements[index]!
    if (!WORDS.test(describe(element, dialogs.has(element))) || !isOnScreen(element)) continue
    const { x, y, width, height } = boxOf(element)
    const text = dialogs.has(element) ? rawText(element) : ""
    // `||` also skips an empty aria-label or title. An element that is not a dialog can end up
    // with an empty label.
    const label = attribute(element, "aria-label") || attribute(element, "title") || text
    candidates.push({
      tag: tagOf(element),
      label: collapseWhitespace(label).slice(0, MAX_LABEL),
      bounds: { x, y, width, height }
    })
    if (candidates.length === MAX_REPORTED) break
  }
  return {
    suspected: candidates.length > 0,
    candidates,
    notice: "启发式提示可能误报或漏报；结合截图检查，不能据此宣称验证通过。"
  }
}

/**
 * Text content counts only for dialogs, so an ordinary container doesn't match because of a word
 * somewhere inside it. A frame is judged by its attributes and address.
 */
function describe(element: Element, isDialog: boolean) {
  let text = ""
  for (const name of ATTRIBUTES) text += ` ${attribute(element, name) ?? ""}`
  if (tagOf(element) === "iframe") text += ` ${attribute(element, "src") ?? ""}`
  return isDialog ? `${text} ${rawText(element).slice(0, MAX_TEXT)}` : text
}

/** Whether the element is visible in the viewport and not covered. */
function isOnScreen(element: Element) {
  if (rectsOf(element).length === 0) return false
  const { left, top, right, bottom, width, height } = boxOf(element)
  if (width <= 0 || height <= 0 || right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) return false
  // Keeps the tested point inside the viewport. With a width of 1000, an element from 900 to 1300
  // has its center at 1100, which becomes 999.
  const x = clamp((left + right) / 2, innerWidth)
  const y = clamp((top + bottom) / 2, innerHeight)
  const uppermost = elementAt(x, y)
  // The hit may be a descendant of the element, or an ancestor if the element itself ignores
  // pointer events.
  const isOnTop =
    uppermost !== null && (withAncestors(uppermost).includes(element) || withAncestors(element).includes(uppermost))
  return isOnTop && !withAncestors(element).some((outer) => isElement(outer) && isHidden(outer))
}

const clamp = (value: number, end: number) => Math.min(Math.max(value, 0), end - 1)
