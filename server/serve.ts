// The server as a program of its own: it listens until it is told to end.

import { setTimeout as sleep } from "node:timers/promises"
import { listen, type Options } from "#server/listen.ts"
import { descendants, killAtExit } from "#server/runtime/process/tree.ts"

export async function serve(options: Options) {
  const { url, stop } = await listen(options)

  // Work that ignores the end is cut off: whoever stops the server waits for two seconds at most.
  const end = async () => {
    await Promise.race([stop(), sleep(1800)])
    killAtExit(...(await descendants(process.pid)))
    process.exit(0)
  }
  // A signal often comes twice: from the terminal, and passed on by npm.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, end)

  return url
}
