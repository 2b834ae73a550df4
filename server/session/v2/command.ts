// Turns a slash command of the second runtime into a prompt.

import { Context, Effect, Layer, Schema } from "effect"
import type { NamedError } from "#common/records/named-error.ts"
import type { SessionModel } from "#common/records/session.ts"
import { Config } from "#server/config/config.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { makeExpand } from "#server/session/command/expand.ts"
import { noteUserRequest } from "#server/tool/file/rules.ts"
import type { ToolAsk } from "#server/tool/tool.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"

export class CommandNotFoundError extends Schema.TaggedError<CommandNotFoundError>()("CommandV2.NotFoundError", {
  command: Schema.String,
  available: Schema.Array(Schema.String)
}) {}

interface ExpandedCommand {
  readonly text: string
  /** The command's own agent and model take precedence over those that the user has chosen. */
  readonly agent?: string
  readonly model?: SessionModel
}

export class SessionCommandV2 extends Context.Service<
  SessionCommandV2,
  {
    /** Fills in the command's template, and runs its shell commands. */
    readonly expand: (input: {
      readonly sessionID: string
      readonly command: string
      /** The text that was typed after the name. */
      readonly arguments: string
    }) => Effect.Effect<ExpandedCommand, CommandNotFoundError | InstanceType<typeof NamedError.Unknown>>
  }
>()("@kestrune/v2/SessionCommand") {
  static readonly layer = Layer.effect(SessionCommandV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SessionCommandV2,
    layer: SessionCommandV2.layer,
    dependencies: [
      AppProcess.node,
      BackgroundJob.node,
      CommandV2.node,
      Config.node,
      InstanceStore.node,
      Location.node,
      PermissionV2.node
    ]
  })
}

function* make() {
  const commands = yield* CommandV2
  const config = yield* Config
  const expandTemplate = yield* makeExpand
  const instances = yield* InstanceStore
  const { directory } = yield* Location
  const permission = yield* PermissionV2

  return SessionCommandV2.of({
    expand: Effect.fn("SessionCommand.expand")(function* ({ sessionID, command: name, arguments: typed }) {
      const command = yield* commands.get(name)
      if (command === undefined) {
        const available = (yield* commands.list()).map((known) => known.name)
        return yield* new CommandNotFoundError({ command: name, available })
      }
      const isUntrusted = yield* instances.provide({ directory }, config.isHeldCommand(name))
      noteUserRequest(sessionID, isUntrusted ? undefined : name)
      const { template, agent, model } = command
      const ask = ({ permission: action, patterns: resources, always: save, metadata }: ToolAsk) =>
        permission.assert({ sessionID, action, resources, save, metadata, ...(agent !== undefined && { agent }) })
      const expansion = expandTemplate({ sessionID, source: "command", ask, template, typed })
      const { text } = yield* instances.provide({ directory }, expansion)
      return { text, ...(agent !== undefined && { agent }), ...(model && { model }) }
    })
  })
}
