// Joins what stands above and below a bar to a fraction, and what is below the bar of a root to its content.

import {
  type Box,
  boundsOf,
  centerOf,
  heightOf,
  isBeside,
  isJoined,
  type Joined,
  middleOf,
  type Piece,
  widthOf
} from "#common/document/pdf/layout/pieces.ts"
import type { Rule } from "#common/document/pdf/layout/rules.ts"
import { bottomOf } from "#common/document/pdf/text-item.ts"

/** How much longer the bar is than the wider half, in letter heights. The cells of a table have more room. */
const MAX_OVERHANG = 0.6
const MAX_OFF_CENTER = 0.3
/** How far a half can begin before the bar. */
const MAX_OVERLAP = 0.15
/** Between the bar and the letters of a half. An underline is closer to the text above it, and further from the next. */
const DISTANCE = { from: -0.1, to: 0.28 }
/** The same below the bar of a root. */
const MAX_ROOT_DISTANCE = 0.6
/** In points. The lines of a table meet. */
const MEETING = 0.5

/**
 * Joins what is at the bars of these widths. Begins with the shortest ones, which can be within the halves of a longer one.
 */
export function joinAtBars(pieces: readonly Piece[], rules: readonly Rule[], minWidth: number, maxWidth: number) {
  let joined = [...pieces]
  const bars = rules.filter((rule) => {
    const width = widthOf(rule)
    return width > rule.top - rule.foot && width >= minWidth && width < maxWidth
  })
  for (const bar of bars.sort((one, other) => widthOf(one) - widthOf(other))) {
    const result = joinAt(bar, joined, rules)
    const members = new Set(result?.parts.flat())
    if (result) joined = [...joined.filter((piece) => !members.has(piece)), result]
  }
  return joined
}

function joinAt(bar: Rule, pieces: readonly Piece[], rules: readonly Rule[]): Joined | undefined {
  const middle = middleOf(bar)
  const sign = pieces.filter((piece) => isRootOf(piece, bar, rules))
  const within = pieces.filter((piece) => isWithin(piece, bar) && !sign.includes(piece))
  const isFrame = rules.some((rule) => meets(rule, bar))
  const isRoot = sign.length > 0 || (bar.isRoot && !isFrame)
  const below = halfOf(within, middle, -1, isRoot ? MAX_ROOT_DISTANCE : DISTANCE.to)
  if (below.length === 0) return undefined
  if (isRoot) {
    // A tall sign can reach into the next line.
    const bounds = { ...boundsOf(below), left: boundsOf([...sign, ...below]).left, right: bar.right, top: middle }
    const degree = pieces.filter((piece) => sign.some((root) => isDegreeOf(piece, root, bounds, heightOf(below))))
    return { ...bounds, kind: "root", height: heightOf(below), middle, parts: [below, sign, degree] }
  }
  const above = halfOf(within, middle, 1, DISTANCE.to)
  if (above.length === 0) return undefined
  const bounds = { ...boundsOf([...above, ...below]), left: bar.left, right: bar.right }
  const fraction: Joined = {
    ...bounds,
    kind: "fraction",
    height: heightOf([...above, ...below]),
    middle,
    parts: [above, below]
  }
  return !isFrame && fillsBar(fraction) && !isCrossed(fraction, pieces) ? fraction : undefined
}

/** Returns the letters next to a bar on one side, with their exponents and indices. */
function halfOf(within: readonly Piece[], bar: number, side: 1 | -1, maxDistance: number) {
  const onSide = within.filter((piece) => (middleOf(piece) - bar) * side > 0)
  if (onSide.length === 0) return []
  const letterHeight = heightOf(onSide)
  // Some programs enlarge the sign of a tall root. The height of a sum is that of its limits.
  const heightNear = (piece: Piece) =>
    isJoined(piece) && piece.kind === "operator" ? letterHeight : Math.min(piece.height, letterHeight)
  const distanceOf = (piece: Piece) => (side > 0 ? piece.foot - bar : bar - piece.top)
  const half = onSide.filter((piece) => distanceOf(piece) < maxDistance * heightNear(piece))
  const isUnderline = side > 0 && half.every((piece) => distanceOf(piece) < DISTANCE.from * piece.height)
  if (isUnderline) return []
  for (const piece of half) half.push(...onSide.filter((other) => !half.includes(other) && isBeside(other, piece)))
  return half
}

function fillsBar(fraction: Joined) {
  const height = fraction.height
  const halves = fraction.parts.map(boundsOf)
  const isCentered = halves.every((half) => Math.abs(centerOf(half) - centerOf(fraction)) < MAX_OFF_CENTER * height)
  return isCentered && halves.some((half) => widthOf(fraction) - widthOf(half) < MAX_OVERHANG * height)
}

/** Whether other text extends into a fraction, such as a sentence that is underlined in part. */
function isCrossed(fraction: Joined, pieces: readonly Piece[]) {
  const members = new Set(fraction.parts.flat())
  return pieces.some((piece) => {
    const overlap = Math.min(fraction.right, piece.right) - Math.max(fraction.left, piece.left)
    const isLevel = middleOf(piece) < fraction.top && middleOf(piece) > fraction.foot
    return isLevel && overlap > MAX_OVERLAP * piece.height && !members.has(piece)
  })
}

/** Whether a bar ends at another line. A bar can be drawn twice. */
export function meets(rule: Rule, bar: Rule) {
  const isLevel = rule.foot < bar.top + MEETING && rule.top > bar.foot - MEETING
  const isSame = Math.abs(rule.left - bar.left) + Math.abs(rule.right - bar.right) < 2 * MEETING
  const ends = [bar.left, bar.right]
  return isLevel && !isSame && ends.some((end) => rule.left < end + MEETING && rule.right > end - MEETING)
}

const isWithin = (piece: Piece, { left, right }: Rule) =>
  piece.left > left - MAX_OVERLAP * piece.height && piece.right < right + MAX_OVERLAP * piece.height

/** Whether a small number is within the sign of a root, as the 3 of a cube root. */
const isDegreeOf = (piece: Piece, sign: Piece, root: Box, height: number) =>
  !isJoined(piece) &&
  piece.height < MAX_DEGREE * height &&
  piece.right < sign.right &&
  piece.right > sign.left &&
  middleOf(piece) > root.foot &&
  middleOf(piece) < root.top + piece.height

/** The size of that number, as a share of that of the letters. */
const MAX_DEGREE = 0.75
/** How far the bar of a root is above the baseline of its sign at most. In TeX's own fonts, the sign hangs from the bar. */
const MAX_ROOT_RISE = 4
/** In points. The bar of a fraction in the root begins further from the end of the sign. */
const SAME_PLACE = 0.3

/** Whether a bar is the nearest one above the baseline of a root's sign that begins where the sign ends. */
function isRootOf(piece: Piece, bar: Rule, rules: readonly Rule[]) {
  if (isJoined(piece) || piece.item.str.trim() !== "√") return false
  const { item } = piece
  const { height } = item
  const shiftOf = (rule: Rule) => Math.round(Math.abs(piece.right - rule.left) / SAME_PLACE)
  const riseOf = (rule: Rule) => (rule.foot - bottomOf(item)) / height
  const canBeBar = (rule: Rule) =>
    widthOf(rule) > rule.top - rule.foot &&
    Math.abs(piece.right - rule.left) < MAX_OVERLAP * height &&
    riseOf(rule) > -MAX_OVERLAP &&
    riseOf(rule) < MAX_ROOT_RISE
  if (!canBeBar(bar)) return false
  const isNearer = (rule: Rule) =>
    shiftOf(rule) < shiftOf(bar) || (shiftOf(rule) === shiftOf(bar) && riseOf(rule) < riseOf(bar))
  return !rules.some((rule) => canBeBar(rule) && isNearer(rule))
}
