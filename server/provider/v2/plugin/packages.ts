// Loads the provider packages for the catalogue's models.

import { Effect } from "effect"
import { type ConfigV2, settingsOf } from "#server/config/location/config.ts"
import type { Npm } from "#server/config/npm/npm.ts"
import type { ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import { Package } from "#server/provider/package.ts"
import { loadPackageFactory } from "#server/provider/sdk/factory.ts"

/**
 * Supplies the SDK for compatible packages unless an earlier hook has set one. The package is
 * matched by substring, so a longer specifier that contains the name also counts.
 */
export const compatiblePlugin: ProviderPlugin = {
  id: "openai-compatible",
  effect: ({ aisdk }) =>
    aisdk.sdk((event) => {
      if (event.sdk !== undefined || !event.package.includes(Package.compatible.npm)) return
      // Only a missing option is filled in, so an explicit false stays.
      event.options["includeUsage"] ??= true
      return Effect.promise(async () => {
        const create = await Package.compatible.load!()
        event.sdk = create(event.options as never)
      })
    })
}

/** Handles all other packages. Those that aren't built in are installed only if the configuration names them. */
export const packagePlugin = (npm: Npm["Service"], config: ConfigV2["Service"]): ProviderPlugin => ({
  id: "dynamic-provider",
  effect: Effect.fnUntraced(function* ({ aisdk }) {
    const providers = settingsOf(yield* config.entries()).flatMap((info) => Object.values(info.providers ?? {}))
    // A package can be named by a provider or by one of its models, so both are gathered.
    const apis = providers.flatMap(({ api, models = {} }) => [api, ...Object.values(models).map((model) => model.api)])
    const namedPackages = new Set(apis.flatMap((api) => (api !== undefined && "package" in api ? [api.package] : [])))

    yield* aisdk.sdk(
      Effect.fnUntraced(function* (event) {
        // Leaves alone what an earlier hook, such as the one for compatible packages, has
        // supplied.
        if (event.sdk !== undefined) return
        const create = yield* loadPackageFactory(npm, namedPackages, event.package)
        // A factory may throw. This turns the exception into a failure of the effect, with the
        // original error, instead of a defect.
        event.sdk = yield* Effect.try({ try: () => create(event.options as never), catch: (error) => error })
      })
    )
  })
})
