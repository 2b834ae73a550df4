// Default titles of new and forked sessions.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"

export const defaultTitle = (now: number, isChild = false) =>
  `${isChild ? "Child session" : "New session"} - ${new Date(now).toISOString()}`

export const isDefaultTitle = (title: string) =>
  /^(New|Child) session - \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(title)

const FORK = / \(fork #(\d+)\)$/

/**
 * A fork of "Herons" is titled "Herons (fork #1)". The next one is "Herons (fork #2)", also if it is a fork of the
 * first fork.
 */
export const forkedTitle = Effect.fnUntraced(function* (db: SqlClient.SqlClient, title: string) {
  const name = `${title.replace(FORK, "")} (fork #`
  const copies = yield* db<{ title: string }>`SELECT title FROM session WHERE instr(title, ${name}) = 1`
  const numbers = copies.map((copy) => Number(FORK.exec(copy.title)?.[1] ?? 0))
  return `${name}${Math.max(0, ...numbers) + 1})`
}, Effect.orDie)
