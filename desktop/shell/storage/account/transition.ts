// Runs account changes one after another. The agent server is stopped before each change and started again after it.

import { logFailure } from "#desktop/shell/log/log.ts"
import type { Account } from "#desktop/shell/storage/account/layout.ts"

export interface ServerControl {
  stop: () => Promise<void>
  start: (account: Account) => Promise<void>
}

export function createAccountTransition(server: ServerControl, firstAccount: Account) {
  let currentAccount = firstAccount
  let hasServer = true
  let lastSwitch: Promise<unknown> = Promise.resolve()
  let isClosed = false

  async function switchAccount(account: Account, changeStorage: () => Promise<void>) {
    await server.stop()
    hasServer = false
    try {
      await changeStorage()
    } catch (error) {
      // A failed sign-in must not leave the app without a server.
      await start().catch(logFailure("main", "failed to start the previous account's server again"))
      throw error
    }
    currentAccount = account
    await start()
  }

  async function start() {
    await server.start(currentAccount)
    hasServer = true
  }

  return {
    /** False during a switch, and after a switch whose server didn't start. */
    hasServer: () => hasServer,
    switchTo(account: Account, changeStorage: () => Promise<void>) {
      if (isClosed) return Promise.reject(new Error("The app is quitting"))
      const done = lastSwitch.then(() => switchAccount(account, changeStorage))
      lastSwitch = Promise.allSettled([done])
      return done
    },
    /** Rejects further switches, and returns a promise that settles when the last one has ended. */
    close() {
      isClosed = true
      return lastSwitch
    }
  }
}
