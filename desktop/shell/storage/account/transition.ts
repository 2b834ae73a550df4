// Account switches run one after another, each between a stop and a start of the agent server.

import { logFailure } from "#desktop/shell/log/log.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"

export interface ServerControl {
  stop: () => Promise<void>
  start: (account: Account) => Promise<void>
}

export function createAccountTransition(server: ServerControl, first: Account) {
  let current = first
  let hasServer = true
  let last: Promise<unknown> = Promise.resolve()
  let isClosed = false

  async function run(account: Account, adopt: () => Promise<void>) {
    await server.stop()
    hasServer = false
    try {
      await adopt()
    } catch (error) {
      // One failed sign-in must not leave the app without a server.
      await start().catch(logFailure("main", "failed to start the previous account's server again"))
      throw error
    }
    current = account
    await start()
  }

  async function start() {
    await server.start(current)
    hasServer = true
  }

  return {
    /** False during a switch, and after one whose server did not start. */
    hasServer: () => hasServer,
    switchTo(account: Account, adopt: () => Promise<void>) {
      if (isClosed) return Promise.reject(new Error("The app is quitting"))
      const done = last.then(() => run(account, adopt))
      last = Promise.allSettled([done])
      return done
    },
    /** Refuses further switches, and settles when the last one has. */
    close() {
      isClosed = true
      return last
    }
  }
}
