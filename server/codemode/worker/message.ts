// What the server, the process of a script and its thread tell each other.

import type { Diagnostic } from "#server/codemode/diagnostic.ts"
import type { BoundedValue } from "#server/codemode/output.ts"
import type { NameTree } from "#server/codemode/tool/names.ts"

export interface StartMessage {
  readonly type: "start"
  readonly code: string
  /** Of the tools that the script can call. */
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

/** For the process around the thread. */
export interface StopMessage {
  readonly type: "stop"
}

export type ScriptEnd =
  | { readonly ok: true; readonly output: BoundedValue }
  | { readonly ok: false; readonly error: Diagnostic }

export type ThreadMessage =
  /** The first message: a script can start at once. */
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

/** What the server hears, by way of the process around the thread. */
export type HostMessage =
  | Exclude<ThreadMessage, { type: "end" }>
  /** With the number of log lines, also of those past the output's limit. */
  | { readonly type: "end"; readonly end: ScriptEnd; readonly loggedLines: number }

export const MAX_HEAP_MB = 512
export const memoryExceeded: Diagnostic = {
  kind: "ExecutionFailure",
  message: `Execution exceeded its memory limit of ${MAX_HEAP_MB} MB.`
}

/** Numbers that the thread and its process see at once. */
export const shared = {
  /** Counts what the server has sent. The thread sleeps on it, as no message wakes a thread that stands still. */
  SENT: 0,
  /** Counts the log lines, also those past the output's limit, which are not sent. */
  LOGGED: 1
} as const
