import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { isRecord, parseJson } from "#common/json.ts"
import { write } from "#desktop/shell/log/log.ts"
import { type Account, accountStorage, AUTH_FOLDER } from "#desktop/shell/storage/account/layout.ts"

/**
 * Returns the account that was open when the app last ran. Starting with it saves a second server and a second page
 * load. If the account has no folder yet, it is opened by a switch instead, which also moves the signed-out data.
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
