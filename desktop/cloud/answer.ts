// Reads the cloud's answers, of which nothing is taken on trust.

import { isRecord, type JsonRecord } from "#common/json.ts"

export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

export const recordsOf = (value: unknown) => (Array.isArray(value) ? value.map(recordOf) : [])

export const textOf = (value: unknown) => (typeof value === "string" ? value : undefined)

/** The first that says something, with a number as its text. Else the empty text. */
export const firstText = (...values: unknown[]) =>
  String(values.find((value) => (typeof value === "string" && value !== "") || typeof value === "number") ?? "")

export const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

export const isPositiveInteger = (value: unknown): value is number =>
  typeof value === "number" && Number.isSafeInteger(value) && value > 0

/** The answer if it is a list, else the first of the named members that is one. Anything else is not an empty list. */
export function resourceRows(answer: unknown, ...members: string[]): unknown[] {
  const rows = [answer, ...members.map((name) => recordOf(answer)[name])].find((value) => Array.isArray(value))
  if (!rows) throw new Error("项目或文件列表返回格式异常，请刷新后重试；这不表示已有资料被删除")
  return rows
}

/** One row for each key: at the place of the first, with the content of the last. */
export const uniqueBy = <Row>(rows: readonly Row[], key: (row: Row) => unknown) => [
  ...new Map(rows.map((row) => [key(row), row])).values()
]
