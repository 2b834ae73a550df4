// Programs that the server runs to their end.

import { Context, Effect, Schema } from "effect"
import { ChildProcess, ChildProcessSpawner } from "effect/process"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
  command: Schema.String,
  exitCode: Schema.optionalKey(Schema.Finite),
  stderr: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export interface RunOptions {
  /** Standard output and error output in one, as they arrive. */
  readonly combineOutput?: boolean
  readonly maxOutputBytes?: number
  readonly maxErrorBytes?: number
  readonly timeoutMs?: number
  readonly stdin?: string | Uint8Array
}

export interface RunResult {
  readonly command: string
  readonly exitCode: number
  /** Standard output; with `combineOutput` both outputs. */
  readonly stdout: Uint8Array
  readonly stderr: Uint8Array
  readonly stdoutTruncated: boolean
  readonly stderrTruncated: boolean
}

export class AppProcess extends Context.Service<
  AppProcess,
  {
    /** A non-zero exit code is no failure; it stands in the result. Interruption ends the whole process tree. */
    readonly run: (command: ChildProcess.Command, options?: RunOptions) => Effect.Effect<RunResult, AppProcessError>
    readonly spawn: ChildProcessSpawner.ChildProcessSpawner["Service"]["spawn"]
  }
>()("@kestrune/AppProcess") {
  static readonly node = LayerNode.unbound(AppProcess)
}
