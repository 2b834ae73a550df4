// Formats single values of a service's answer for the user.

import { isRecord, recordOf } from "#common/json.ts"
import { isWebAddress } from "#common/network/web-address.ts"
import { formatSize } from "#renderer/kit/file-size.ts"
import { formatCount, type Label, localize, rowOf, shorten } from "#renderer/workbench/tool/label.ts"
import { STATUS_LABELS } from "#renderer/workbench/tool/summary/labels.ts"

/** Returns undefined for a value that means nothing to the user. */
export function formatValue(name: string, value: unknown, locale: string) {
  const say = (label: Label) => localize(label, locale)
  if (typeof value === "boolean") return say(value ? ["Yes", "是", "是"] : ["No", "否", "否"])
  if (typeof value === "number") {
    // The name decides whether a number is a size: `size`, `file_size` and `total_bytes` match,
    // but `count` doesn't and is shown as it is.
    if (!/^size$|_(size|bytes)$/.test(name)) return String(value)
    return value < 1024 ? say([`${value} B`, `${value} 字节`, `${value} 位元組`]) : formatSize(value)
  }
  if (typeof value === "string") return formatText(name, value.trim(), locale)
  // Lists and records are reduced to a count. An empty list still says "None", whereas a record
  // without fields gives undefined, and its row is left out.
  if (Array.isArray(value))
    return say(value.length > 0 ? formatCount(value.length, ["item", "项", "項"]) : ["None", "无", "無"])
  const fields = Object.keys(recordOf(value)).length
  return fields > 0 ? say(formatCount(fields, ["field", "项", "項"])) : undefined
}

/**
 * Ordered by preference. `status` comes last, so it names an entry only if nothing better is
 * there.
 */
const NAME_FIELDS = ["title", "path", "name", "doc_name", "filename", "file_name", "label", "message", "status"]
const ITEM_LENGTH = 60

/** `index` counts from 0. */
export function itemName(entry: unknown, index: number, locale: string) {
  if (["string", "number", "boolean"].includes(typeof entry)) return shorten(String(entry), ITEM_LENGTH)
  const record = recordOf(entry)
  const { key, docs, type, status, billing } = record
  const joinParts = (...parts: (string | undefined)[]) => shorten(parts.filter(Boolean).join(" · "), ITEM_LENGTH)

  // A row of a statistic: `{ key: 2024, docs: 3 }` becomes "2024 · 3 records".
  if ((typeof key === "string" || typeof key === "number") && typeof docs === "number")
    return joinParts(String(key), localize(formatCount(docs, ["record", "项记录", "筆紀錄"]), locale))

  // Uses the same test as `formatText`, so a title that is blank or a UUID is passed over for the
  // next field instead of leaving the entry without a name.
  const name = NAME_FIELDS.find(
    (field) => typeof record[field] === "string" && isMeaningful(field, record[field].trim())
  )
  // The status alone doesn't identify a task.
  if ((!name || name === "status") && typeof type === "string" && isRecord(billing)) {
    const coins = formatValue("charged_coins", billing["charged_coins"], locale)
    const charge =
      coins && localize([`${coins} coins charged`, `${coins} Varnet币实扣`, `${coins} Varnet幣實扣`], locale)
    return joinParts(type, formatValue("status", status, locale), charge)
  }
  if (name) return joinParts(formatValue(name, record[name], locale))
  // The last resort keeps the entry visible by its position: index 2 gives "Item 3".
  return localize([`Item ${index + 1}`, `第 ${index + 1} 项`, `第 ${index + 1} 項`], locale)
}

function formatText(name: string, text: string, locale: string) {
  if (!isMeaningful(name, text)) return undefined
  // The pattern asks for a date with a time, so a bare year or date stays as written. The second
  // check is for text that fits the pattern but is no real date, such as month 13.
  if (/^\d{4}-\d\d-\d\dT\d\d:\d\d/.test(text) && !Number.isNaN(Date.parse(text)))
    return new Date(text).toLocaleString(locale, { dateStyle: "medium", timeStyle: "short" })
  // A signed URL is long, and gives access to the file to everyone who sees it.
  if (isWebAddress(text)) return localize(["Link generated", "已生成链接", "已產生連結"], locale)
  // States are translated just under these two names, so a title that reads "Failed" is left
  // alone.
  const status = name === "status" || name === "state" ? rowOf(STATUS_LABELS, text.toLowerCase()) : undefined
  return status ? localize(status, locale) : shorten(text)
}

/**
 * Rejects blank text, names that end in a word such as `id` or `token`, and text made of 8 hex
 * digits followed by at least 16 more digits or dashes, as in a UUID or a long hash. The word must
 * be whole: `job_id` is rejected, `grid` isn't.
 */
const isMeaningful = (name: string, text: string) =>
  text !== "" && !/(^|_)(id|ids|uuid|hash|token)$/.test(name) && !/^[\da-f]{8}[\da-f-]{16,}$/i.test(text)
