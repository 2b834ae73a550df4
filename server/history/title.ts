// Titles that the server gives before anybody has thought of a better one.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"

export const defaultTitle = (now: number, isChild = false) =>
  `${isChild ? "Child session" : "New session"} - ${new Date(now).toISOString()}`

export const isDefaultTitle = (title: string) =>
  /^(New|Child) session - \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(title)

const FORK = / \(fork #(\d+)\)$/

/** "Herons" is copied as "Herons (fork #1)", then as "Herons (fork #2)", and so are its copies. */
export const forkedTitle = Effect.fnUntraced(function* (db: SqlClient.SqlClient, title: string) {
  const name = `${title.replace(FORK, "")} (fork #`
  const copies = yield* db<{ title: string }>`SELECT title FROM session WHERE instr(title, ${name}) = 1`
  const numbers = copies.map((copy) => Number(FORK.exec(copy.title)?.[1] ?? 0))
  return `${name}${Math.max(0, ...numbers) + 1})`
}, Effect.orDie)
