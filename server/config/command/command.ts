// The slash commands of an open folder.

import { dirname } from "node:path"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { withoutAbsent } from "#common/json.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { CommandConfig } from "#common/records/config/config.ts"
import { builtInLocation, type SkillInfo } from "#common/records/skill.ts"
import { builtInCommands } from "#server/config/command/built-in.ts"
import { Config } from "#server/config/config.ts"
import { hints } from "#server/config/markdown/template.ts"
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
    /** Requests the prompt from its server, and returns its text. */
    readonly text: (
      prompt: McpPrompt,
      args: Readonly<Record<string, string>>
    ) => Effect.Effect<string, CommandTemplateError>
  }
>()("@kestrune/McpPrompts") {
  static readonly node = LayerNode.unbound(McpPrompts)
}

export class Command extends Context.Service<
  Command,
  {
    readonly get: (name: string) => Effect.Effect<CommandInfo | undefined>
    readonly list: () => Effect.Effect<readonly CommandInfo[]>
    /**
     * Returns the text of a command. An MCP prompt is requested from its server, which puts in the arguments: `valueOf`
     * returns the one for a placeholder of the command's `hints`.
     */
    readonly template: (
      command: CommandInfo,
      valueOf: (placeholder: string) => string
    ) => Effect.Effect<string, CommandTemplateError>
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
      const [{ prompts, isCurrent }, allSkills] = yield* Effect.all([mcp.list(), skills.all()], {
        concurrency: "unbounded"
      })
      // Outside of a repository, the worktree is "/", which must not get the instructions of a project.
      const root = project.vcs === undefined ? directory : worktree
      const configured = (yield* config.get()).command ?? {}
      return { commands: commandsOf({ root, configured, prompts, skills: allSkills }), prompts, isCurrent }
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
    template: Effect.fn("Command.template")(function* ({ name, source, template }, valueOf) {
      const prompt = source === "mcp" ? (yield* state).prompts[name] : undefined
      if (prompt === undefined) return template
      const required = (prompt.arguments ?? []).filter((argument) => argument.required).map(({ name }) => name)
      const values = Record.map(placeholdersOf(prompt), valueOf)
      // Servers may accept only certain values for an optional argument, and no empty one.
      return yield* mcp.text(
        prompt,
        Record.filter(values, (value, name) => value !== "" || required.includes(name))
      )
    })
  })
}

interface McpPrompt {
  /** The name of the MCP server. */
  readonly client: string
  readonly name: string
  readonly description?: string | undefined
  readonly arguments?: readonly { readonly name: string; readonly required?: boolean | undefined }[] | undefined
}

interface CommandSources {
  /** The project's root. */
  readonly root: string
  readonly configured: Readonly<Record<string, CommandConfig>>
  readonly prompts: Readonly<Record<string, McpPrompt>>
  readonly skills: readonly SkillInfo[]
}

/** Later commands replace earlier ones with the same name, but skills don't replace anything. */
function commandsOf({ root, configured, prompts, skills }: CommandSources): ReadonlyMap<string, CommandInfo> {
  const commands = new Map<string, CommandInfo>()
  for (const [name, entry] of [...Object.entries(builtInCommands(root)), ...Object.entries(configured)]) {
    commands.set(name, { ...entry, name, source: "command", hints: hints(entry.template) })
  }
  for (const [name, prompt] of Object.entries(prompts)) {
    const described = withoutAbsent({ description: prompt.description })
    commands.set(name, {
      name,
      ...described,
      source: "mcp",
      template: "",
      hints: Object.values(placeholdersOf(prompt))
    })
  }
  for (const skill of skills) {
    const { name, description } = skill
    if (commands.has(name)) continue
    commands.set(name, {
      name,
      ...withoutAbsent({ description }),
      source: "skill",
      template: templateOf(skill),
      hints: []
    })
  }
  return commands
}

/** The placeholder of each argument by its name. */
const placeholdersOf = (prompt: McpPrompt) =>
  Object.fromEntries((prompt.arguments ?? []).map(({ name }, index) => [name, `$${index + 1}`]))

const templateOf = ({ content, location }: SkillInfo) =>
  location === builtInLocation
    ? content
    : [
        content,
        "",
        `Base directory for this skill: ${dirname(location)}`,
        "Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory."
      ].join("\n")
