// KESTRUNE_ISOLATED_ONBOARDING=1 shows the first launch again, without touching the developer's own data.

import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"

/**
 * Returns the root of a temporary installation, with the folders "desktop" for the user data and "session" for the
 * browser's data.
 */
export function isolatedOnboardingRoot(environment = process.env) {
  if (environment["KESTRUNE_ISOLATED_ONBOARDING"] !== "1") return undefined
  const root = join(tmpdir(), `kestrune-onboarding-${randomUUID()}`)
  for (const name of ["data", "config", "cache", "state", "desktop", "session"])
    mkdirSync(join(root, name), { recursive: true, mode: 0o700 })
  Object.assign(environment, {
    KESTRUNE_DB: ":memory:",
    XDG_DATA_HOME: join(root, "data"),
    XDG_CONFIG_HOME: join(root, "config"),
    XDG_CACHE_HOME: join(root, "cache"),
    XDG_STATE_HOME: join(root, "state")
  })
  return root
}
