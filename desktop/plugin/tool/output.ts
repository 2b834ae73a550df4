// A tool's answer as JSON text that the agent server need not cut: a cut text is no JSON, and its card stays blank.

import { isRecord } from "#common/json.ts"

export const MAX_OUTPUT_BYTES = 40_000

/** Ids and paths stay whole. */
const SHORTEST_TEXT = 500
/** Lists are shortened along with texts, as if a row had this many characters. */
const ROW_LENGTH = 100
const CUT = {
  truncated: true,
  truncation_notice: "结果过长，较长的文本和列表已截短。请缩小范围或分段读取；不要把截短的内容写回文件。"
}

export function boundedJson(value: unknown) {
  const whole = JSON.stringify(value ?? null)
  if (fits(whole)) return whole

  const record = isRecord(value) ? value : { [Array.isArray(value) ? "items" : "text"]: value }
  let best = JSON.stringify(CUT)
  for (let [low, high] = [SHORTEST_TEXT, MAX_OUTPUT_BYTES * ROW_LENGTH]; low <= high;) {
    const length = Math.floor((low + high) / 2)
    const text = JSON.stringify({ ...record, ...CUT }, (_, member: unknown) => shortened(member, length))
    if (fits(text)) [best, low] = [text, length + 1]
    else high = length - 1
  }
  return best
}

const fits = (text: string) => Buffer.byteLength(text) <= MAX_OUTPUT_BYTES

function shortened(value: unknown, length: number) {
  if (Array.isArray(value)) return value.slice(0, length / ROW_LENGTH)
  // The cut may fall inside a surrogate pair.
  return typeof value === "string" ? value.slice(0, length).replace(/\p{Surrogate}$/u, "") : value
}
