// Joins large signs of a PDF with the small text around them: ∑ with its limits, and brackets with their exponent.

import {
  boundsOf,
  centerOf,
  gapBetween,
  heightOf,
  isBeside,
  isJoined,
  middleOf,
  OPERATOR,
  type Piece,
  type Structure,
  type Text
} from "#common/document/pdf/layout/pieces.ts"
import { bottomOf } from "#common/document/pdf/text-item.ts"

const WORD = /^(?:lim|max|min|sup|inf|arg ?max|arg ?min)$/
const INTEGRAL = /[∫∬∭∮]/u
const CLOSING = /[\p{Pe}|‖]/u
const CLOSING_ALONE = /^[\p{Pe}|‖]$/u
/** The size of the text around a sign, as a share of that of the sign. */
const MAX_SIZE = 0.8
/** Between a sign and its limits, in letter heights of the sign, as all lengths here. */
const MAX_DISTANCE = 0.5
const MAX_OFF_CENTER = 0.4
/** How far the middle of a limit beside a sign is from that of the sign. */
const MIN_STEP = 0.2
/** Between the letters of a limit, in heights of these letters. */
const MAX_GAP = 0.2
/** The same around "=". */
const MAX_SIGN_GAP = 0.35
/** How far the exponent of a large bracket is above its baseline. That of a small one is read like that of a letter. */
const POWER_RISE = { from: 0.75, to: 2.4 }
/** Some programs enlarge the bracket: how small the exponent is then, and how far above the baseline. */
const ENLARGED = { size: 0.45, from: 0.2, to: 0.85 }
/** Within a sentence, the limits are behind the sign: how far away, and how far above and below its middle. */
const BESIDE = { gap: 0.2, step: 0.8 }
/** The same for integrals, which are taller and slanted. */
const BESIDE_INTEGRAL = { gap: 0.5, step: 1.7 }

export const isOperator = ({ str }: { str: string }) => OPERATOR.test(str.trim()) || WORD.test(str.trim())

export function joinLimits(pieces: readonly Piece[]) {
  let joined = [...pieces]
  for (const sign of pieces) {
    const kind = kindOf(sign)
    if (!kind || isJoined(sign)) continue
    const small = joined.filter((piece) => canBeSmall(piece) && piece.height < MAX_SIZE * sign.height)
    const structure: Structure =
      kind === "operator"
        ? { kind, parts: [[sign], limitOf(sign, small, -1), limitOf(sign, small, 1)] }
        : { kind, parts: [[sign], powerOf(sign, joined)] }
    const members = structure.parts.flat()
    if (members.length === 1 && (kind === "bracket" || !sign.isHanging)) continue
    const result = { ...boundsOf(members), ...structure, height: heightOf(members), middle: middleOf(sign) }
    joined = [...joined.filter((piece) => !members.includes(piece)), result]
  }
  return joined
}

const canBeSmall = (piece: Piece) => !isJoined(piece) || piece.kind === "fraction" || piece.kind === "root"

function kindOf(piece: Piece) {
  if (isJoined(piece)) return undefined
  if (isOperator(piece.item)) return "operator"
  return CLOSING_ALONE.test(piece.item.str) ? "bracket" : undefined
}

/** Returns what is centred above or below an operator, or beside its upper or lower end. */
function limitOf(operator: Text, small: readonly Piece[], side: 1 | -1) {
  const height = operator.height
  const isClose = (piece: Piece) => {
    const distance = side > 0 ? piece.foot - operator.top : operator.foot - piece.top
    return Math.abs(distance) < MAX_DISTANCE * height && gapBetween(piece, operator) < 0
  }
  const { gap, step } = INTEGRAL.test(operator.item.str) ? BESIDE_INTEGRAL : BESIDE
  const stepTo = (piece: Piece) => (middleOf(piece) - middleOf(operator)) * side
  const beside = small.filter(
    (piece) => piece.left > centerOf(operator) && gapBetween(piece, operator) < gap * height && stepTo(piece) > 0
  )
  const [nearest] = beside
    .filter((piece) => stepTo(piece) < step * height)
    .sort((one, other) => stepTo(one) - stepTo(other))
  const limit = withRow(small.filter(isClose), small)
  const isCentered = Math.abs(centerOf(boundsOf(limit)) - centerOf(operator)) < MAX_OFF_CENTER * height
  // What is centred can belong to the next line.
  const hasScript = !operator.isHanging && nearest && isBeside(nearest, operator) && stepTo(nearest) > MIN_STEP * height
  if (limit.length > 0 && isCentered && !hasScript) return limit
  return nearest ? withRow([nearest], small) : []
}

/** Returns the exponent behind a large bracket, which is far above the line. */
function powerOf(bracket: Text, pieces: readonly Piece[]) {
  const height = bracket.height
  const others = pieces.filter((piece) => piece !== bracket)
  const small = others.filter((piece) => canBeSmall(piece) && piece.height < MAX_SIZE * height)
  const isRaised = (piece: Piece) =>
    bracket.isHanging
      ? Math.abs(middleOf(piece) - bracket.top) < MAX_DISTANCE * height
      : isFarAbove(piece, bracket) && !isIndex(piece, others)
  const power = small.filter(
    (piece) =>
      piece.left > bracket.left &&
      gapBetween(piece, bracket) < BESIDE.gap * height &&
      (isJoined(piece) || !CLOSING.test(piece.item.str)) &&
      isRaised(piece)
  )
  return withRow(power, small)
}

function isFarAbove(piece: Piece, bracket: Text) {
  if (isJoined(piece)) return false
  const rise = (bottomOf(piece.item) - bottomOf(bracket.item)) / bracket.height
  const { from, to } = piece.height < ENLARGED.size * bracket.height ? ENLARGED : POWER_RISE
  return rise > from && rise < to
}

/** Whether a letter belongs to a larger one, such as in the line above. */
const isIndex = (piece: Piece, pieces: readonly Piece[]) =>
  pieces.some(
    (other) =>
      piece.height < MAX_SIZE * other.height &&
      isBeside(piece, other) &&
      Math.abs(gapBetween(piece, other)) < MAX_GAP * piece.height
  )

const isSign = (piece: Piece) => !isJoined(piece) && /^\p{Sm}$/u.test(piece.item.str.trim())

/** Adds what touches these pieces on their line. */
function withRow(first: readonly Piece[], small: readonly Piece[]) {
  const row = [...first]
  for (const piece of row) {
    const maxGap = (other: Piece) => ([piece, other].some(isSign) ? MAX_SIGN_GAP : MAX_GAP) * piece.height
    const isNext = (other: Piece) => gapBetween(other, piece) < maxGap(other) && isBeside(other, piece)
    row.push(...small.filter((other) => !row.includes(other) && isNext(other)))
  }
  return row
}
