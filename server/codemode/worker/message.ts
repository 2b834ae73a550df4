// The messages between the server, the script's process and its thread.

import type { Diagnostic } from "#server/codemode/diagnostic.ts"
import type { TruncatedValue } from "#server/codemode/output.ts"
import type { NameTree } from "#server/codemode/tool/names.ts"

export interface StartMessage {
  readonly type: "start"
  readonly code: string
  /** The names of the tools that the script can call. */
  readonly names: NameTree
  readonly maxOutputBytes: number
}

export type CallOutcome =
  | { readonly status: "fulfilled"; readonly value: unknown }
  | { readonly status: "rejected"; readonly error: Diagnostic }
  | { readonly status: "cancelled" }

export interface EndedMessage {
  readonly type: "ended"
  readonly call: number
  readonly outcome: CallOutcome
}

export type ServerMessage = StartMessage | EndedMessage

/** Handled by the process, not by the thread. */
export interface StopMessage {
  readonly type: "stop"
}

export type ScriptEnd =
  | { readonly ok: true; readonly output: TruncatedValue }
  | { readonly ok: false; readonly error: Diagnostic }

export type ThreadMessage =
  /** The first message. The thread is ready for a script. */
  | { readonly type: "ready" }
  | { readonly type: "log"; readonly line: string }
  | {
      readonly type: "call"
      readonly call: number
      readonly path: readonly string[]
      readonly args: readonly unknown[]
    }
  | { readonly type: "cancel"; readonly call: number }
  | { readonly type: "end"; readonly end: ScriptEnd }

/** The messages from the process to the server. */
export type HostMessage =
  | Exclude<ThreadMessage, { type: "end" }>
  /** `loggedLines` also counts the log lines beyond the output limit. */
  | { readonly type: "end"; readonly end: ScriptEnd; readonly loggedLines: number }

export const MAX_HEAP_MB = 512
export const memoryExceeded: Diagnostic = {
  kind: "ExecutionFailure",
  message: `Execution exceeded its memory limit of ${MAX_HEAP_MB} MB.`
}

/** The indexes of the counters that the process and the thread share. */
export const counterIndex = {
  /**
   * The number of messages from the server. A blocked thread waits for a change of this number, because messages don't
   * wake it.
   */
  SENT: 0,
  /** The number of log lines, including those beyond the output limit, which are not sent. */
  LOGGED: 1
} as const
