// Helpers for the texts of the product tools. These are tables beside the code, and so load with the first such call.

import { splitCharacters } from "#renderer/kit/characters.ts"

export type Label = readonly [en: string, zh: string, zht: string]
export type Labels = Readonly<Record<string, Label>>

export const COMMA: Label = [", ", "，", "，"]
export const COLON: Label = [": ", "：", "："]

/** `locale` is a language tag. */
export const localize = ([en, zh, zht]: Label, locale: string) =>
  !locale.startsWith("zh") ? en : /Hant|TW|HK/.test(locale) ? zht : zh

/** Uses `hasOwn`, because names come from a model or a service and could be "constructor". */
export const rowOf = <Row>(table: Readonly<Record<string, Row>>, name: unknown) =>
  typeof name === "string" && Object.hasOwn(table, name) ? table[name] : undefined

export const formatCount = (count: number, [en, zh, zht]: Label): Label => [
  `${count} ${en}${count === 1 ? "" : "s"}`,
  `${count} ${zh}`,
  `${count} ${zht}`
]

/** The assumed maximum of UTF-16 code units in one visible character. */
const MAX_UNITS_PER_CHARACTER = 16

/** Returns the text as one line with at most `length` characters. */
export function shorten(text: string, length = 80) {
  const line = text.trim().replace(/\s+/g, " ")
  if (line.length <= length) return line
  const start = splitCharacters(line.slice(0, (length + 1) * MAX_UNITS_PER_CHARACTER))
  return start.length <= length ? line : `${start.slice(0, length - 1).join("")}…`
}
