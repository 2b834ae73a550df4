// Opens the door, and closes it when the program is told to end.

import { Cause, Exit } from "effect"
import { makeAppRuntime } from "#server/app.ts"
import { type ListenOptions, Server } from "#server/http/server.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { type LogOptions } from "#server/runtime/log.ts"
import { welcome } from "#server/welcome.ts"

export interface ServeOptions extends ListenOptions {
  readonly log: LogOptions
  /** Says on the terminal what can be done now. */
  readonly welcome: boolean
}

export const serve = async ({ log, ...options }: ServeOptions) => {
  const runtime = makeAppRuntime(log)
  const started = await runtime.runPromiseExit(Server.listen(options))
  if (Exit.isFailure(started)) throw new Error(errorMessage(Cause.squash(started.cause)))
  const { url, stop } = started.value

  // Work that ignores the end is cut off: whoever stops the server waits for two seconds at most.
  const end = async () => {
    const closed = runtime.runPromise(stop()).then(() => runtime.dispose())
    await Promise.race([closed, new Promise((late) => setTimeout(late, 1800))])
    process.exit(0)
  }
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, end)

  console.log(`kestrune server listening on ${url}`)
  if (options.welcome) console.error(`\n${await runtime.runPromise(welcome(url))}`)
}
