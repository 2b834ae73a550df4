// The slash commands of a location, which plugins register. The built-in ones come first.

import { Context, Effect, Layer } from "effect"
import { CommandInfoV2 } from "#common/records/v2/command.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type RecordDraft, recordDraft } from "#server/runtime/registry/records.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

export type CommandDraft = RecordDraft<CommandInfoV2>

export class CommandV2 extends Context.Service<
  CommandV2,
  Registry<CommandDraft> & {
    readonly get: (name: string) => Effect.Effect<CommandInfoV2 | undefined>
    readonly list: () => Effect.Effect<readonly CommandInfoV2[]>
  }
>()("@kestrune/v2/Command") {
  static readonly layer = Layer.sync(CommandV2, make)
  static readonly node = LayerNode.makeLocationNode({ service: CommandV2, layer: CommandV2.layer })
}

function make() {
  const { get, transform, reload } = State.create({
    initial: () => new Map<string, CommandInfoV2>(),
    draft: (commands) => recordDraft(commands, CommandInfoV2, "name", (name) => ({ name, template: "" }))
  })
  return CommandV2.of({
    transform,
    reload,
    get: (name) => Effect.sync(() => get().get(name)),
    list: () => Effect.sync(() => [...get().values()])
  })
}
