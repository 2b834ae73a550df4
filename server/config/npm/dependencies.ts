// Installs the packages that the tools and plugins of a configuration folder import.

import { join } from "node:path"
import { Effect } from "effect"
import { dependenciesIn } from "#server/config/npm/manifest.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/**
 * Returns `installDependencies`. If an install fails, this is logged, and it is retried after a minute at the earliest.
 */
export const createConfigDependencyInstaller = Effect.gen(function* () {
  const fs = yield* FSUtil
  const npm = yield* Npm
  const installs = new Map<string, { readonly manifest: string; readonly run: Effect.Effect<void> }>()

  return Effect.fn("Config.installDependencies")(function* (dir: string) {
    const manifest = yield* Effect.orDie(fs.readFileStringSafe(join(dir, "package.json")))
    if (manifest === undefined || dependenciesIn(manifest).length === 0) return
    const known = installs.get(dir)
    if (known?.manifest === manifest) return yield* known.run

    const run = yield* npm.install(dir).pipe(
      Effect.catch(({ message }) => Effect.logWarning("background dependency install failed", { dir, error: message })),
      Effect.cachedWithTTL("60 seconds")
    )
    installs.set(dir, { manifest, run })
    yield* run
  })
})
