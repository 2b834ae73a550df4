// The messages between the main process and the process of the local services.

import type { Recovery } from "#common/node/sqlite-recovery.ts"
import type { LocalSession } from "#desktop/local/account.ts"

export interface Ports {
  http: number
  collaboration: number
}

export interface Settings {
  directory: string
  ports: Ports
}

export type Command =
  /**
   * `isRestart` is false for the first process since the app's start, so no open page has state from an earlier one.
   */
  ({ type: "start"; isRestart: boolean } & Settings) | { type: "sign-in" } | { type: "stop" }
export type Report =
  | { type: "ready"; pid: number }
  | { type: "session"; session: LocalSession }
  | { type: "recovered"; recovery: Recovery }
