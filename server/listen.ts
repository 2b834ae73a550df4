// The whole server behind one promise: for the command line, and for a program that runs it in its own process.

import { Cause, Exit } from "effect"
import { onlySearchPath } from "#common/search-path.ts"
import { AppRuntime } from "#server/app.ts"
import { type ListenOptions, Server } from "#server/http/server.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { configureLog, type LogOptions } from "#server/runtime/log.ts"
import { prepareStarters } from "#server/runtime/process/starter.ts"

export interface Options extends ListenOptions {
  readonly log?: LogOptions
}

/** Rejects with an error that can be shown as it is, and leaves nothing open then. */
export async function listen({ log, ...options }: Options) {
  Object.assign(process.env, onlySearchPath)
  if (log !== undefined) configureLog(log)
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
    /** Ends the connections, then the turns, then every open folder with its programs, then the database. */
    stop: () => (stopped ??= AppRuntime.runPromise(stop()).finally(AppRuntime.dispose))
  }
}
