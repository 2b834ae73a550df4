// Marks crossed-out, raised and lowered characters until their line is complete, because programs split words into runs.

import { closeMark, lower, raise } from "#common/document/raised.ts"
import { splitMatches } from "#common/text/split-matches.ts"

/** Stands around crossed-out text. */
export const CROSSED_OUT = "\u{f0003}"
/** Stand before each raised or lowered character. */
export const [RAISED, LOWERED] = ["\u{f0001}", "\u{f0002}"]

export const crossOut = (text: string) => (/\S/.test(text) ? CROSSED_OUT + text + CROSSED_OUT : text)

export const joinCrossedOut = (text: string) => text.replaceAll(CROSSED_OUT + CROSSED_OUT, "")

/** Writes crossed-out text as Markdown does. */
export const writeCrossedOut = (text: string) => joinCrossedOut(text).replaceAll(CROSSED_OUT, "~~")

export const writeMarks = (text: string) =>
  writeCrossedOut(text)
    .replace(/(?:\u{f0001}.)+(?=(\d?))/gsu, (marked, next) => closeMark(raise(marked.replaceAll(RAISED, "")), next))
    .replace(/(?:\u{f0002}.)+(?=(\d?))/gsu, (marked, next) => closeMark(lower(marked.replaceAll(LOWERED, "")), next))

export const removeMarks = (text: string) => text.replace(/[\u{f0001}-\u{f0003}]/gu, "")

/** Returns pieces that are crossed out or not. */
export const splitCrossedOut = (text: string) =>
  splitMatches(joinCrossedOut(text), /\u{f0003}([^\u{f0003}]*)\u{f0003}?/gu).map((piece) => ({
    text: piece.match?.[1] ?? piece.text,
    isCrossedOut: piece.match !== undefined
  }))

/** Returns pieces that are raised, lowered or neither. */
export const splitShifts = (text: string) =>
  (text.match(/(?:\u{f0001}.)+|(?:\u{f0002}.)+|[^\u{f0001}\u{f0002}]+/gsu) ?? []).map((piece) => ({
    sign: [RAISED, LOWERED].find((sign) => piece.startsWith(sign)),
    text: removeMarks(piece)
  }))
