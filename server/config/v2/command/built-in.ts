import { Effect } from "effect"
import { builtInCommands } from "#server/config/command/built-in.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import { Location } from "#server/runtime/location.ts"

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
