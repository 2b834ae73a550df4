import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { isRecord, parseJson } from "#common/json.ts"
import { write } from "#desktop/shell/log/log.ts"
import { type Account, accountStorage, AUTH_FOLDER } from "#desktop/shell/storage/account/layout.ts"

/**
 * The account that was open when the app last ran. Starting with it spares a signed-in user a second server and a
 * second page load. An account without a folder gets it by a switch, which also hands on what was made signed out.
 */
export function savedAccount(userDataPath: string): Account {
  const file = join(userDataPath, AUTH_FOLDER, "session.json")
  if (!existsSync(file)) return null
  try {
    const saved = parseJson(readFileSync(file, "utf8"))
    const { backend, userID } = isRecord(saved) ? saved : {}
    if (typeof backend !== "string" || typeof userID !== "string") throw new Error("It names no account")
    return existsSync(accountStorage(userDataPath, { backend, userID }).root) ? { backend, userID } : null
  } catch (error) {
    write("auth", "failed to read the saved session", { error }, "warn")
    return null
  }
}
