// Readers for the cloud's answers. They check every type, since the answers may have any shape.

import { recordOf } from "#common/json.ts"

export const recordsOf = (value: unknown) => (Array.isArray(value) ? value.map(recordOf) : [])

/** Returns the first value that is a number or a non-empty string, as a string, or "" if there is none. */
export const firstText = (...values: unknown[]) =>
  String(values.find((value) => (typeof value === "string" && value !== "") || typeof value === "number") ?? "")

export const isIntegerBetween = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max

export const isPositiveInteger = (value: unknown): value is number =>
  typeof value === "number" && Number.isSafeInteger(value) && value > 0

/**
 * Returns the answer if it is a list, or the first of the named members that is one. Throws if there is no list, since
 * a malformed answer doesn't mean that the account has no data.
 */
export function resourceRows(answer: unknown, ...members: string[]): unknown[] {
  const rows = [answer, ...members.map((name) => recordOf(answer)[name])].find((value) => Array.isArray(value))
  if (!rows) throw new Error("项目或文件列表返回格式异常，请刷新后重试；这不表示已有资料被删除")
  return rows
}

/** Removes rows with equal keys. The last of them remains, at the position of the first. */
export const uniqueBy = <Row>(rows: readonly Row[], key: (row: Row) => unknown) => [
  ...new Map(rows.map((row) => [key(row), row])).values()
]

/** Shortens a text without splitting a surrogate pair. */
export const cutText = (text: string, length: number) => text.slice(0, length).replace(/\p{Surrogate}$/u, "")
