// What the routes work with, opened once for the folder of the local services.

import { join } from "node:path"
import { createTokens } from "./account/tokens.ts"
import { type Migration, openDatabase } from "./storage/database.ts"
import { createFileAddresses } from "./storage/files.ts"
import { openKey } from "./storage/key.ts"

export type Services = ReturnType<typeof openServices>

/** Each feature keeps its tables in a list beside its code, and is named here. */
const MIGRATIONS: readonly Migration[] = []

export function openServices(directory: string) {
  const key = openKey(directory)
  const database = openDatabase(join(directory, "local.db"), MIGRATIONS)
  return { directory, database, tokens: createTokens(key), files: createFileAddresses(key), close: database.close }
}
