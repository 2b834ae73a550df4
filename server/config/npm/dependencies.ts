// Installs the packages that the tools and plugins of a configuration directory import.

import { join } from "node:path"
import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import { parseManifest } from "#server/config/npm/manifest.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/** Gives `installDependencies`. A failed install is only logged, and is not tried again within a minute. */
export const createConfigDependencyInstaller = Effect.gen(function* () {
  const fs = yield* FSUtil
  const npm = yield* Npm
  const installs = new Map<string, { readonly manifest: string; readonly run: Effect.Effect<void> }>()

  return Effect.fn("Config.installDependencies")(function* (dir: string) {
    const manifest = yield* Effect.orDie(fs.readFileStringSafe(join(dir, "package.json")))
    if (manifest === undefined || !needsDependencies(manifest)) return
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

/** A manifest that can't be parsed goes to the installer too, which says what is wrong with it. */
const needsDependencies = (manifest: string) => {
  const json = parseManifest(manifest)
  if (json === undefined) return true
  const lists = [json["dependencies"], json["devDependencies"], json["optionalDependencies"]]
  return lists.some((list) => isRecord(list) && Object.keys(list).length > 0)
}
