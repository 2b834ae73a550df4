// Starts the whole server with one call, for the command line and for programs that embed it.

import { Cause, Exit } from "effect"
import { removeRelativeFolders, searchPathOnlyEnvironment } from "#common/node/search-path.ts"
import type { DatabaseDamage } from "#common/node/sqlite-recovery.ts"
import { AppRuntime } from "#server/app.ts"
import { type ListenOptions, Server } from "#server/http/server.ts"
import { databaseDamage } from "#server/runtime/database/damage.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { configureLog, type LogOptions } from "#server/runtime/log.ts"
import { prepareStarters } from "#server/runtime/process/starter.ts"

export interface Options extends ListenOptions {
  readonly log?: LogOptions
  readonly onDamage?: (damage: DatabaseDamage) => void
}

/** Starts the server. If that fails, everything is closed again, and the error has a message for the user. */
export async function listen({ log, onDamage, ...options }: Options) {
  Object.assign(process.env, searchPathOnlyEnvironment)
  removeRelativeFolders()
  if (log !== undefined) configureLog(log)
  if (onDamage !== undefined) databaseDamage.on("damage", onDamage)
  prepareStarters()
  const started = await AppRuntime.runPromiseExit(Server.listen(options))
  if (Exit.isFailure(started)) {
    await AppRuntime.dispose()
    const cause = Cause.squash(started.cause)
    throw new Error(errorMessage(cause), { cause })
  }

  const { hostname, port, url, stop } = started.value
  let stopped: Promise<void> | undefined
  return {
    hostname,
    port,
    url,
    /** Closes connections, turns, open folders with their programs, and the database, in this order. */
    stop: () => (stopped ??= AppRuntime.runPromise(stop()).finally(AppRuntime.dispose))
  }
}
