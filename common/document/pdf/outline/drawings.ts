// Tells what a part of a character looks like: cuts through it are compared with those through drawings.

import { type Part, type Stroke, strokesAt, turn } from "#common/document/pdf/outline/parts.ts"

/** At which shares of its height a part is cut, from top to bottom. */
const LEVELS = [0.97, 0.8, 0.65, 0.5, 0.35, 0.2, 0.03]

/**
 * Each row is a cut. A single "#" is a stroke of any thickness, which touches the left side if it is in the first column,
 * and the right side if it is in the last one. Rows without a "#" aren't compared.
 */
const DRAWINGS: Record<string, string> = {
  "(": `
    .......#.
    ...#.....
    .#.......
    #........
    .#.......
    ...#.....
    .......#.`,
  "{": `
    ........#
    ....#....
    ....#....
    #........
    ....#....
    ....#....
    ........#`,
  "[": `
    #########
    #........
    #........
    #........
    #........
    #........
    #########`,
  "<": `
    ........#
    ......#..
    ...#.....
    #........
    ...#.....
    ......#..
    ........#`,
  "⩽": `
    ........#
    .....#...
    #........
    ....#....
    .........
    .....#...
    ........#`,
  "∑": `
    #########
    .........
    ...#.....
    ....#....
    ...#.....
    .........
    #########`,
  "∏": `
    #########
    .#.....#.
    .#.....#.
    .#.....#.
    .#.....#.
    .#.....#.
    #.......#`,
  /** Moved to the left at the top, as italic letters are. */
  "∫": `
    .........
    #........
    ..#......
    ....#....
    ......#..
    ........#
    .........`,
  "×": `
    #.......#
    .#.....#.
    .........
    ...###...
    .........
    .#.....#.
    #.......#`,
  "∈": `
    ...######
    .#.......
    #........
    #########
    #........
    .#.......
    ...######`,
  "°": `
    ....#....
    .........
    #.......#
    #.......#
    #.......#
    .........
    ....#....`,
  "●": `
    ...###...
    .#######.
    #########
    #########
    #########
    .#######.
    ...###...`,
  "■": `
    #########
    #########
    #########
    #########
    #########
    #########
    #########`,
  ",": `
    ..#......
    ########.
    .........
    ........#
    .......#.
    .....#...
    ...#.....`,
  "▼": `
    #########
    #########
    .#######.
    .#######.
    ..#####..
    ..#####..
    ...###...`
}
/** Those that are easier to tell if they stand on their left ends. */
const STANDING: Record<string, string> = {
  "~": `
    .........
    ......#..
    .......#.
    ....#....
    .#.......
    ..#......
    .........`,
  "+": `
    ....#....
    ....#....
    ....#....
    #########
    ....#....
    ....#....
    ....#....`,
  "±": `
    ....#...#
    ....#...#
    ....#...#
    #########
    ....#...#
    ....#...#
    ....#...#`
}
const MIRRORED: Record<string, string> = { "(": ")", "{": "}", "[": "]", "<": ">", "⩽": "⩾", "±": "∓" }

/** How far a stroke can be from its place in the drawing, as a share of the width. */
const MAX_DEVIATION = 0.25
/** Letters such as "K" and "t" are similar to some signs, and the waves of some fonts are flat. */
const MAX_DEVIATIONS: Record<string, number> = { "×": 0.15, "+": 0.15, "∈": 0.2, "∑": 0.15, "~": 0.35 }
/** A stroke that fills more of the width isn't a single "#". */
const MAX_THICKNESS = 0.8

const COLUMNS = 9

/** The strokes of a row, in columns. */
type Row = readonly { first: number; length: number }[]
interface Drawing {
  name: string
  rows: readonly Row[]
}

const readRow = (row: string): Row =>
  Array.from(row.matchAll(/#+/g), ({ 0: { length }, index }) => ({ first: index, length }))

const readDrawings = (drawings: Record<string, string>) =>
  Object.entries(drawings).flatMap(([name, drawing]): Drawing[] => {
    const rows = drawing.trim().split(/\s+/)
    const mirrored = rows.map((row) => Array.from(row).toReversed().join(""))
    const drawn = { name, rows: rows.map(readRow) }
    return MIRRORED[name] ? [drawn, { name: MIRRORED[name], rows: mirrored.map(readRow) }] : [drawn]
  })

const UPRIGHT_DRAWINGS = readDrawings(DRAWINGS)
const STANDING_DRAWINGS = readDrawings(STANDING)

/** Returns the name of the drawing that a part looks like, if there is one. */
export const drawingOf = (part: Part) => nearestTo(part, UPRIGHT_DRAWINGS) ?? nearestTo(turn(part), STANDING_DRAWINGS)

function nearestTo(part: Part, drawings: readonly Drawing[]) {
  const cuts = LEVELS.map((level) => strokesAt(part, level))
  const compared = drawings.map(({ name, rows }) => ({
    name,
    deviation: Math.max(...rows.map((row, index) => compareRow(cuts[index]!, row)))
  }))
  const similar = compared.filter(({ name, deviation }) => deviation <= (MAX_DEVIATIONS[name] ?? MAX_DEVIATION))
  return similar.toSorted((one, other) => one.deviation - other.deviation)[0]?.name
}

function compareRow(cut: readonly Stroke[], row: Row) {
  if (row.length === 0) return 0
  if (row.length !== cut.length) return Infinity
  const deviations = cut.map(({ from, to }, index) => {
    const { first, length } = row[index]!
    if (length > 1) return Math.max(Math.abs(from - first / COLUMNS), Math.abs(to - (first + length) / COLUMNS))
    const thickness = to - from
    return thickness > MAX_THICKNESS ? Infinity : Math.abs(from / (1 - thickness) - first / (COLUMNS - 1))
  })
  return Math.max(...deviations)
}

/** How far the top of a part is to the right of its bottom, as a share of its height. */
export function slantOf(part: Part) {
  const top = LEVELS[0]!
  const bottom = LEVELS.at(-1)!
  const shift = (middleAt(part, top) - middleAt(part, bottom)) * part.width
  return shift / part.height / (top - bottom)
}

function middleAt(part: Part, level: number) {
  const strokes = strokesAt(part, level)
  return ((strokes[0]?.from ?? 0) + (strokes.at(-1)?.to ?? 0)) / 2
}
