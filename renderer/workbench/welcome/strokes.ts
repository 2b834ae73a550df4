// The brush strokes of the characters in the greetings. Their licence ships in licenses.txt.

import 上 from "hanzi-writer-data/上.json"
import 下 from "hanzi-writer-data/下.json"
import 中 from "hanzi-writer-data/中.json"
import 了 from "hanzi-writer-data/了.json"
import 午 from "hanzi-writer-data/午.json"
import 夜 from "hanzi-writer-data/夜.json"
import 好 from "hanzi-writer-data/好.json"
import 安 from "hanzi-writer-data/安.json"
import 早 from "hanzi-writer-data/早.json"
import 晚 from "hanzi-writer-data/晚.json"
import 深 from "hanzi-writer-data/深.json"

/** Both lists are in writing order, on a grid of 1024 units whose y axis points upwards. */
interface Character {
  /** The outline of each stroke, as an SVG path. */
  strokes: string[]
  /** The [x, y] points of each stroke's centre line. */
  medians: number[][][]
}

export const greetingStrokes: Readonly<Record<string, Character>> = { 早, 上, 好, 中, 午, 下, 晚, 夜, 深, 了, 安 }
