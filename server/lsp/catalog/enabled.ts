// Applies the user's configuration to the built-in servers.

import { Effect } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { catalog } from "#server/lsp/catalog/catalog.ts"
import { instanceRoot } from "#server/lsp/catalog/root.ts"
import { signsOfCommand } from "#server/lsp/trust.ts"

export type LspSetting = Exclude<ConfigInfo["lsp"], false | undefined>

export const enabledServers = Effect.fnUntraced(function* (
  setting: LspSetting,
  flags: { readonly experimentalLspTy: boolean }
) {
  // Replacing an entry keeps its position, and new ids are added at the end.
  const servers = new Map(catalog.map((server) => [server.id, server]))
  // Only one of the two Python type checkers, or every error would be reported twice.
  servers.delete(flags.experimentalLspTy ? "pyright" : "ty")

  // `true` keeps the built-in servers as they are.
  for (const [id, entry] of Object.entries(setting === true ? {} : setting)) {
    if (entry.disabled === true) {
      yield* Effect.logInfo(`LSP server ${id} is disabled`)
      servers.delete(id)
      continue
    }
    // Searches the catalog, not the map, so an entry for the type checker removed above brings it
    // back with its own root and extensions.
    const builtin = catalog.find((server) => server.id === id)
    // An unknown id without extensions gets an empty list, which means all files.
    const { command, env, initialization, extensions = builtin?.extensions ?? [] } = entry
    const launch = () => Effect.succeed({ command, env, initialization })
    // The configured command replaces the built-in search and installation, but its signs are
    // added to the built-in ones.
    servers.set(id, {
      id,
      extensions,
      root: builtin?.root ?? instanceRoot,
      signs: [...(builtin?.signs ?? []), ...signsOfCommand(command)],
      launch
    })
  }
  yield* Effect.logInfo("enabled LSP servers", { serverIds: [...servers.keys()].join(", ") })
  return [...servers.values()]
})
