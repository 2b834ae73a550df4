// Registers the built-in and the configured slash commands of a location.

import { Effect, Struct } from "effect"
import { builtInCommands } from "#server/config/command/built-in.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import type { CommandDraft } from "#server/config/v2/command.ts"
import { chooseModel, commandDocuments } from "#server/config/v2/plugin/definition.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Location } from "#server/runtime/location.ts"

export const configuredCommandsPlugin = {
  id: "config-command",
  effect: Effect.fnUntraced(function* ({ command }: PluginHost) {
    const config = yield* ConfigV2
    const fs = yield* FSUtil
    yield* command.transform((commands) =>
      Effect.gen(function* () {
        for (const entry of yield* config.entries())
          configureCommands(commands, yield* commandDocuments([entry]), entry.untrustedRoot !== undefined)
      }).pipe(Effect.provideService(FSUtil, fs))
    )
  })
}

/**
 * Fields that an entry omits keep the value of an earlier entry. Untrusted commands get the agent that the user talks
 * with, since another one may be allowed more.
 */
function configureCommands(commands: CommandDraft, documents: readonly ConfigInfoV2[], isUntrusted: boolean) {
  for (const [name, entry] of documents.flatMap(({ commands = {} }) => Object.entries(commands))) {
    commands.update(name, (command) => {
      Object.assign(command, chooseModel(command.model, entry))
      Object.assign(command, Struct.pick(entry, ["template", "description", "subtask"]))
      if (isUntrusted) delete command.agent
      else Object.assign(command, Struct.pick(entry, ["agent"]))
    })
  }
}

export const builtInCommandsPlugin = {
  id: "command",
  effect: ({ command }: PluginHost) =>
    Effect.flatMap(Location, ({ directory, project, vcs }) =>
      command.transform((commands) => {
        // Outside of a repository, the project's directory is "/", which must not get the instructions of a project.
        const root = vcs === undefined ? directory : project.directory
        for (const [name, { description, template, subtask }] of Object.entries(builtInCommands(root))) {
          const fields = { template, ...(description !== undefined && { description }), ...(subtask && { subtask }) }
          commands.update(name, (command) => void Object.assign(command, fields))
        }
      })
    )
}
