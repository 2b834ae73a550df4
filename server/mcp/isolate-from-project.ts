// Decides where a local server starts. Whatever runs code also loads some from its working directory, which may come from
// somebody else: R its ".Rprofile", Python any module, a package manager the packages.

import { join, relative, resolve } from "node:path"
import { Effect } from "effect"
import type { McpConfig } from "#common/config/server.ts"
import type { McpStatus } from "#common/mcp.ts"
import { Config } from "#server/config/config.ts"
import { findSign, isInterpreted, signsOfFiles, signsOfManagers } from "#server/lsp/trust.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"

/** The working directory of servers that may not start in the open folder. */
const emptyFolder = join(Path.data, "mcp")

/**
 * Changes the configuration of a server so that it runs nothing from the open folder without the user's agreement. Fails
 * with the server's status if it has to wait for that. Programs that run no code of others stay in the folder, because
 * many work on the files there.
 */
export const isolateFromProject = Effect.fnUntraced(function* (name: string, server: McpConfig) {
  if (server.type !== "local") return server
  const { command, cwd } = server
  const instance = yield* currentInstance
  const config = yield* Config
  const folder = resolve(instance.directory, cwd ?? ".")
  if ((yield* config.mayRun("mcp")) || !contains(projectRoot(instance), folder)) return server

  const file = yield* findSign(signsOfFiles(command), folder)
  const sign = file ?? (yield* findSign(signsOfManagers(command), folder, instance))
  const found = sign ?? (isInterpreted(command) ? folder : undefined)
  if (found === undefined) return { ...server, environment: { ...ownFilesOfR(), ...server.environment } }
  const needsFolder =
    file !== undefined || cwd !== undefined || command.some((word) => /(^|=)\.\.?([\\/]|$)/.test(word))
  if (yield* config.mayRun("mcp", new Map([[name, found]]), { isOnlyListed: !needsFolder })) return server
  if (needsFolder) return yield* Effect.fail(untrustedStatus(relative(instance.directory, found)))
  yield* FSUtil.use((fs) => Effect.orDie(fs.ensureDir(emptyFolder)))
  return { ...server, cwd: emptyFolder }
})

/** A program that stays in the folder may start R, which must not load the folder's ".Rprofile" then. */
const ownFilesOfR = () => ({
  R_PROFILE_USER: process.env["R_PROFILE_USER"] ?? "~/.Rprofile",
  R_ENVIRON_USER: process.env["R_ENVIRON_USER"] ?? "~/.Renviron"
})

const untrustedStatus = (file: string): McpStatus => ({
  status: "failed",
  waitsForTrust: true,
  error: `Not started: it would run ${file || "code"} from this folder. Trust the folder to start it.`
})

/** The status of a server that has started with this configuration. */
export const connectedStatus = (started: McpConfig): McpStatus =>
  started.type === "local" && started.cwd === emptyFolder
    ? { status: "connected", isOutsideFolder: true }
    : { status: "connected" }
