import { Effect, Struct } from "effect"
import { ConfigV2 } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import type { CommandDraft } from "#server/config/v2/command/command.ts"
import { commandDocuments } from "#server/config/v2/definition.ts"
import { chooseModel } from "#server/config/v2/model.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

export const configuredCommandsPlugin = {
  id: "config-command",
  effect: Effect.fnUntraced(function* ({ command }: PluginHost) {
    const config = yield* ConfigV2
    const fs = yield* FSUtil
    yield* command.transform((commands) =>
      config.entries().pipe(
        Effect.flatMap(commandDocuments),
        Effect.provideService(FSUtil, fs),
        Effect.map((documents) => applyTo(commands, documents))
      )
    )
  })
}

/** Fields that an entry omits keep the value of an earlier entry. */
function applyTo(commands: CommandDraft, documents: readonly ConfigInfoV2[]) {
  for (const [name, entry] of documents.flatMap(({ commands = {} }) => Object.entries(commands))) {
    commands.update(name, (command) => {
      Object.assign(command, chooseModel(command.model, entry))
      Object.assign(command, Struct.pick(entry, ["template", "description", "agent", "subtask"]))
    })
  }
}
