// Instruction files (AGENTS.md): the user's own, the project's, and those of the folders in which the agent reads.

import { Context, Effect } from "effect"
import { type StoredMessage } from "#common/message.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface InstructionFile {
  readonly path: string
  readonly content: string
}

export class Instruction extends Context.Service<
  Instruction,
  {
    /** The texts that every request to a model carries. */
    readonly system: () => Effect.Effect<ReadonlyArray<string>>
    /** The files that apply to a file just read and that the conversation does not hold yet. */
    readonly resolve: (input: {
      readonly file: string
      readonly messageID: string
      readonly messages: ReadonlyArray<StoredMessage>
    }) => Effect.Effect<ReadonlyArray<InstructionFile>>
    /** Forgets what was handed out for a message that is finished. */
    readonly clear: (messageID: string) => Effect.Effect<void>
  }
>()("@kestrune/Instruction") {
  static readonly node = LayerNode.unbound(Instruction)
}
