// Outputs that are too long for the model are kept in a file, of which it reads a part.

import { Context, Effect } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

export type Truncated =
  | { readonly content: string; readonly truncated: false }
  | { readonly content: string; readonly truncated: true; readonly outputPath: string }

export class Truncate extends Context.Service<
  Truncate,
  {
    readonly output: (
      text: string,
      options?: Partial<Limits> & { readonly direction?: "head" | "tail" },
      agent?: AgentInfo
    ) => Effect.Effect<Truncated>
    /** Saves a text and gives its path. */
    readonly write: (text: string) => Effect.Effect<string>
    readonly limits: () => Effect.Effect<Limits>
  }
>()("@kestrune/Truncate") {
  static readonly node = LayerNode.unbound(Truncate)
}
