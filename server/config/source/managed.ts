// Reads the settings of a device management profile on macOS.

import { userInfo } from "node:os"
import { join } from "node:path"
import { Effect, Record } from "effect"
import { ChildProcess } from "effect/process"
import { isRecord, parseJson } from "#common/json.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

const profileName = "com.quorvel.kestrune.plist"
/**
 * These keys describe the profile itself. They are removed because they would otherwise be passed
 * on as settings.
 */
const PLIST_META = [
  "PayloadDisplayName",
  "PayloadIdentifier",
  "PayloadType",
  "PayloadUUID",
  "PayloadVersion",
  "_manualProfile"
]

/** Returns the user's profile, or else the computer's. */
export const readManagedPreferences = Effect.fnUntraced(function* (
  platform: NodeJS.Platform = process.platform,
  folder = "/Library/Managed Preferences"
) {
  if (platform !== "darwin") return undefined
  const fs = yield* FSUtil
  const processes = yield* AppProcess
  // The order is the precedence: the first profile that converts is returned, and the two are
  // never merged.
  for (const path of [join(folder, userName(), profileName), join(folder, profileName)]) {
    if (!(yield* fs.existsSafe(path))) continue
    const source = `mobileconfig:${path}`
    // The "-" after "-o" sends the JSON to the standard output, so the profile itself stays
    // unchanged. A command that can't run is an error, whereas a non-zero exit code just moves on
    // to the next profile.
    const { exitCode, stdout } = yield* Effect.mapError(
      processes.run(ChildProcess.make("plutil", ["-convert", "json", "-o", "-", path])),
      ({ message }) => new ConfigInvalidError({ path: source, message })
    )
    if (exitCode !== 0) {
      yield* Effect.logWarning("skipped managed preferences", { path, exitCode })
      continue
    }
    const profile = parseJson(stdout.toString())
    // Output that is no JSON object ends the search with an error, even if another profile
    // follows.
    if (!isRecord(profile)) return yield* Effect.fail(new ConfigInvalidError({ path: source, message: "no settings" }))
    return { source, text: JSON.stringify(Record.filter(profile, (_, key) => !PLIST_META.includes(key))) }
  }
  return undefined
})

/**
 * `userInfo` throws if the system has no entry for the user. The fallback keeps the computer's
 * profile reachable.
 */
function userName() {
  try {
    return userInfo().username || "user"
  } catch {
    return "user"
  }
}
