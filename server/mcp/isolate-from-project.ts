// Decides where a local server starts. Most programs that run code also load some from their working directory, which may
// come from somebody else: R its ".Rprofile", Python any module, a package manager the packages.

import { join, relative, resolve } from "node:path"
import { Effect } from "effect"
import type { McpConfig } from "#common/records/config/server.ts"
import type { McpStatus } from "#common/records/mcp.ts"
import { Config } from "#server/config/config.ts"
import { findSign, isInterpreted, isPublished, signsOfFiles, signsOfManagers } from "#server/lsp/trust.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"

/** The working directory of servers that may not start in the open folder. */
const emptyFolder = join(Path.data, "mcp")

/**
 * Changes the configuration of a server so that it runs nothing from the open folder without the user's agreement. Fails
 * with the server's status if it has to wait for that. Only a program that is known to take no code from the folder stays
 * there.
 */
export const isolateFromProject = Effect.fnUntraced(function* (name: string, server: McpConfig) {
  if (server.type !== "local") return server
  const { command, cwd } = server
  const instance = yield* currentInstance
  const config = yield* Config
  if (yield* config.isChangedServer(name)) return yield* Effect.fail(untrustedStatus("a changed program"))
  const folder = resolve(instance.directory, cwd ?? ".")
  if ((yield* config.mayRun("mcp")) || !contains(projectRoot(instance), folder)) return server

  const isPackage = isPublished(command)
  const file = yield* findSign(signsOfFiles(command), folder)
  const sign = file ?? (yield* findSign(signsOfManagers(command), folder, instance))
  const found = sign ?? (isPackage && !isInterpreted(command) ? undefined : folder)
  if (found === undefined) return { ...server, environment: { ...ownFilesOfR(), ...server.environment } }
  const needsFolder =
    file !== undefined ||
    // Such as "uv run" and "just", which would find nothing to run elsewhere.
    (sign !== undefined && !isPackage) ||
    cwd !== undefined ||
    command.some((word) => /(^|=)\.\.?([\\/]|$)/.test(word))
  if (yield* config.mayRun("mcp", new Map([[name, found]]), { isOnlyListed: !needsFolder })) return server
  if (needsFolder) return yield* Effect.fail(untrustedStatus(relative(instance.directory, found)))
  yield* FSUtil.use((fs) => Effect.orDie(fs.ensureDir(emptyFolder)))
  return { ...server, cwd: emptyFolder }
})

/** A package that stays in the folder may start R, which must not load the folder's ".Rprofile" then. */
const ownFilesOfR = () => ({
  R_PROFILE_USER: process.env["R_PROFILE_USER"] ?? "~/.Rprofile",
  R_ENVIRON_USER: process.env["R_ENVIRON_USER"] ?? "~/.Renviron"
})

const untrustedStatus = (file: string): McpStatus => ({
  status: "failed",
  waitsForTrust: true,
  error: `Not started: it would run ${file || "code"} from this folder. Trust the folder to start it.`
})

/** What the status of a server that was started with this configuration says about its place. */
export const placeStatusOf = (started: McpConfig) =>
  started.type === "local" && started.cwd === emptyFolder ? { isOutsideFolder: true as const } : {}
