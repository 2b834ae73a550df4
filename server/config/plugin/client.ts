// The client that plugins use to call the server's own API.

import { setTimeout as sleep } from "node:timers/promises"
import { createKestruneClient } from "#common/client/client.ts"
import { OwnServer } from "#server/runtime/own-server.ts"

/**
 * If the start of a plugin continues for this long after an unanswered call, the plugin is assumed to await that call.
 */
const stuckAfterMs = 2000

/**
 * A folder processes requests only after its plugins have started, so a plugin that awaits one while it starts would
 * cause a deadlock. Code that runs through `runAtStart` gets an error for such a call. Calls that aren't awaited are
 * answered later.
 */
export function makePluginClient(directory: string) {
  let currentStart: object | undefined

  const fetch = (request: Request) => {
    const startAtCall = currentStart
    if (startAtCall === undefined) return OwnServer.fetch(request)
    const controller = new AbortController()
    const response = OwnServer.fetch(
      new Request(request, { signal: AbortSignal.any([request.signal, controller.signal]) })
    )
    const isStuck = sleep(stuckAfterMs).then(() => currentStart === startAtCall)
    return Promise.race([response, isStuck]).then((first) => {
      if (first !== true) return response
      controller.abort()
      throw new Error(`A plugin can't await ${new URL(request.url).pathname} while it starts: the folder waits for it`)
    })
  }

  const runAtStart = async <A>(code: () => A | Promise<A>) => {
    const ownStart = (currentStart = {})
    try {
      return await code()
    } finally {
      if (currentStart === ownStart) currentStart = undefined
    }
  }

  return { client: createKestruneClient({ baseUrl: "http://localhost", fetch, directory }), runAtStart }
}
