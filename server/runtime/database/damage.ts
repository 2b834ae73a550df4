// Tells programs that embed the server about a damaged database.

import { EventEmitter } from "node:events"
import { markDamaged, type Recovery } from "#common/node/sqlite-recovery.ts"

export const databaseDamage = new EventEmitter<{
  /** A part can't be read. The next start recovers the others. */
  found: []
  recovered: [Recovery]
}>()

const reported = new Set<string>()

export function reportDamage(file: string) {
  if (file === ":memory:" || reported.has(file)) return
  reported.add(file)
  markDamaged(file)
  databaseDamage.emit("found")
}
