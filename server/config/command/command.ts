// The slash commands of an open folder.

import { Context, Effect, Layer, Schema } from "effect"
import type { CommandInfo } from "#common/command.ts"
import { commandsOf, type McpPrompt, placeholdersOf } from "#server/config/command/table.ts"
import { Config } from "#server/config/config.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class CommandTemplateError extends Schema.TaggedError<CommandTemplateError>()("CommandTemplateError", {
  message: Schema.String
}) {}

/** The prompts of MCP servers. `mcp/` implements this, since this folder can't import it. */
export class McpPrompts extends Context.Service<
  McpPrompts,
  {
    /** Prompts by the name of their command. The list is valid until a server connects or disconnects. */
    readonly list: () => Effect.Effect<{
      readonly prompts: Readonly<Record<string, McpPrompt>>
      readonly isCurrent: () => boolean
    }>
    readonly messages: (
      prompt: McpPrompt,
      args: Readonly<Record<string, string>>
    ) => Effect.Effect<
      readonly { readonly content: { readonly type: string; readonly text?: string } }[],
      CommandTemplateError
    >
  }
>()("@kestrune/McpPrompts") {
  static readonly node = LayerNode.unbound(McpPrompts)
}

export class Command extends Context.Service<
  Command,
  {
    readonly get: (name: string) => Effect.Effect<CommandInfo | undefined>
    readonly list: () => Effect.Effect<readonly CommandInfo[]>
    /** Returns the text of a command. For an MCP prompt, this requests it from the server. */
    readonly template: (command: CommandInfo) => Effect.Effect<string, CommandTemplateError>
  }
>()("@kestrune/Command") {
  static readonly layer = Layer.effect(Command, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Command,
    layer: Command.layer,
    dependencies: [Config.node, McpPrompts.node, Skill.node]
  })
}

function* make() {
  const config = yield* Config
  const mcp = yield* McpPrompts
  const skills = yield* Skill

  const state = yield* perInstance(
    Effect.gen(function* () {
      const { worktree, directory, project } = yield* currentInstance
      const [{ prompts, isCurrent }, all] = yield* Effect.all([mcp.list(), skills.all()], { concurrency: "unbounded" })
      // Outside of a repository, the worktree is "/", which must not get the instructions of a project.
      const root = project.vcs === undefined ? directory : worktree
      const configured = (yield* config.get()).command ?? {}
      return { commands: commandsOf({ root, configured, prompts, skills: all }), prompts, isCurrent }
    }).pipe(Effect.withSpan("Command.state")),
    ({ isCurrent }) => isCurrent()
  )

  return Command.of({
    get: Effect.fn("Command.get")(function* (name) {
      return (yield* state).commands.get(name)
    }),
    list: Effect.fn("Command.list")(function* () {
      return [...(yield* state).commands.values()]
    }),
    template: Effect.fn("Command.template")(function* ({ name, source, template }) {
      const prompt = source === "mcp" ? (yield* state).prompts[name] : undefined
      if (prompt === undefined) return template
      const messages = yield* mcp.messages(prompt, placeholdersOf(prompt))
      return messages.map(({ content }) => (content.type === "text" ? content.text : "")).join("\n")
    })
  })
}
