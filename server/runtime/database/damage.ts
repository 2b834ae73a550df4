// Tells programs that embed the server about a damaged database.

import { EventEmitter } from "node:events"
import { type DatabaseDamage, markDamaged } from "#common/node/sqlite-recovery.ts"

export const databaseDamage = new EventEmitter<{ damage: [DatabaseDamage] }>()

const reported = new Set<string>()

export function reportDamage(file: string) {
  if (file === ":memory:" || reported.has(file)) return
  reported.add(file)
  markDamaged(file)
  databaseDamage.emit("damage", "unreadable")
}
