// Shortens a tool's result to valid JSON that fits the agent server's limit. If the server cut it, it would no longer
// be JSON, and the tool's card would stay empty.

import { isRecord } from "#common/json.ts"
import { cutText } from "#desktop/cloud/answer.ts"

export const MAX_OUTPUT_BYTES = 40_000

/** Texts up to this length are never shortened, which keeps ids and paths intact. */
const MIN_TEXT_LENGTH = 500
/** When texts are shortened to a length, lists keep one row for this many characters. */
const ROW_LENGTH = 100
const TRUNCATION_NOTICE = {
  truncated: true,
  truncation_notice: "结果过长，较长的文本和列表已截短。请缩小范围或分段读取；不要把截短的内容写回文件。"
}

export function toBoundedJson(value: unknown) {
  const json = JSON.stringify(value ?? null)
  if (fits(json)) return json

  const record = isRecord(value) ? value : { [Array.isArray(value) ? "items" : "text"]: value }
  let best = JSON.stringify(TRUNCATION_NOTICE)
  for (let [low, high] = [MIN_TEXT_LENGTH, MAX_OUTPUT_BYTES * ROW_LENGTH]; low <= high;) {
    const length = Math.floor((low + high) / 2)
    const text = JSON.stringify({ ...record, ...TRUNCATION_NOTICE }, (_, member: unknown) =>
      shortenValue(member, length)
    )
    if (fits(text)) [best, low] = [text, length + 1]
    else high = length - 1
  }
  return best
}

const fits = (text: string) => Buffer.byteLength(text) <= MAX_OUTPUT_BYTES

function shortenValue(value: unknown, length: number) {
  if (Array.isArray(value)) return value.slice(0, length / ROW_LENGTH)
  return typeof value === "string" ? cutText(value, length) : value
}
