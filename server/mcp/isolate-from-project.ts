// Decides where a local server starts. Package managers and Python run what they find in their working directory, which
// may come from somebody else.

import { join, relative, resolve } from "node:path"
import { Effect } from "effect"
import type { McpConfig } from "#common/config/server.ts"
import type { McpStatus } from "#common/mcp.ts"
import { Config } from "#server/config/config.ts"
import { findSign, signsOfFiles, signsOfManagers, withoutFolderModules } from "#server/lsp/trust.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"

/**
 * Changes the configuration of a server so that it runs nothing from the open folder without the user's agreement. Fails
 * with the server's status if it has to wait for that.
 */
export const isolateFromProject = Effect.fnUntraced(function* (name: string, server: McpConfig) {
  if (server.type !== "local") return server
  const { command, cwd } = server
  const instance = yield* currentInstance
  const config = yield* Config
  const folder = resolve(instance.directory, cwd ?? ".")
  if ((yield* config.mayRun("mcp")) || !contains(projectRoot(instance), folder)) return server

  const file = yield* findSign(signsOfFiles(command), folder)
  const found = file ?? (yield* findSign(signsOfManagers(command), folder, instance))
  if (found === undefined) return { ...server, command: yield* withoutFolderModules(command, folder) }
  const needsFolder = file !== undefined || cwd !== undefined || command.some((word) => /^\.\.?([\\/]|$)/.test(word))
  if (yield* config.mayRun("mcp", new Map([[name, found]]), { isOnlyListed: !needsFolder })) return server
  if (needsFolder) return yield* Effect.fail(untrustedStatus(relative(instance.directory, found)))
  const ownFolder = join(Path.data, "mcp")
  yield* FSUtil.use((fs) => Effect.orDie(fs.ensureDir(ownFolder)))
  return { ...server, cwd: ownFolder }
})

const untrustedStatus = (file: string): McpStatus => ({
  status: "failed",
  waitsForTrust: true,
  error: `Not started: it would run ${file} from this folder. Trust the folder to start it.`
})
