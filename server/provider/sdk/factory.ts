// Loads a provider's package: a built-in one, or one that the user has configured.

import { Effect } from "effect"
import type { Npm } from "#server/config/npm/npm.ts"
import { isKnownPackage, packageOf } from "#server/provider/package.ts"
import type { Factory } from "#server/provider/sdk/sdk.ts"
import { importModule } from "#server/runtime/import-module.ts"

/** `namedPackages` are those that may be installed or loaded from disk. */
export const loadPackageFactory = Effect.fnUntraced(function* (
  npm: Npm["Service"],
  namedPackages: ReadonlySet<string>,
  name: string
) {
  const { load } = packageOf({ api: { id: "", url: "", npm: name } })
  if (load !== undefined) return yield* attempt(load)
  if (isKnownPackage(name)) return yield* refuse(`The package "${name}" is not published`)
  if (!namedPackages.has(name)) {
    return yield* refuse(`The package "${name}" is installed only if the provider's "npm" setting names it`)
  }
  const entrypoint = name.startsWith("file://") ? name : (yield* npm.add(name)).entrypoint
  if (entrypoint === undefined) return yield* refuse(`Package ${name} has no import entrypoint`)
  const exported = Object.entries(yield* attempt(() => importModule(entrypoint)))
  const [, create] = exported.find(([key, value]) => key.startsWith("create") && typeof value === "function") ?? []
  if (create === undefined) return yield* refuse(`Package ${name} has no provider factory export`)
  return create as Factory
})

export const attempt = <A>(work: () => Promise<A>) =>
  Effect.tryPromise({ try: work, catch: (error) => (error instanceof Error ? error : new Error(String(error))) })

const refuse = (message: string) => Effect.fail(new Error(message))
