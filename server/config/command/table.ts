// Builds the list of commands from all sources.

import { dirname } from "node:path"
import type { CommandInfo } from "#common/command.ts"
import type { CommandConfig } from "#common/config/config.ts"
import { withoutAbsent } from "#common/json.ts"
import { builtInLocation, type SkillInfo } from "#common/skill.ts"
import { builtInCommands } from "#server/config/command/built-in.ts"
import { hints } from "#server/config/markdown/template.ts"

export interface McpPrompt {
  /** The name of the MCP server. */
  readonly client: string
  readonly name: string
  readonly description?: string | undefined
  readonly arguments?: readonly { readonly name: string }[] | undefined
}

interface CommandSources {
  /** The project's root. */
  readonly root: string
  readonly configured: Readonly<Record<string, CommandConfig>>
  readonly prompts: Readonly<Record<string, McpPrompt>>
  readonly skills: readonly SkillInfo[]
}

/** Later commands replace earlier ones with the same name, but skills don't replace anything. */
export function commandsOf({ root, configured, prompts, skills }: CommandSources): ReadonlyMap<string, CommandInfo> {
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
    commands.set(name, { name, ...withoutAbsent({ description }), source: "skill", template: told(skill), hints: [] })
  }
  return commands
}

/** With "$1" and "$2" as its arguments, the server returns a template like that of any other command. */
export const placeholdersOf = (prompt: McpPrompt) =>
  Object.fromEntries((prompt.arguments ?? []).map(({ name }, index) => [name, `$${index + 1}`]))

const told = ({ content, location }: SkillInfo) =>
  location === builtInLocation
    ? content
    : [
        content,
        "",
        `Base directory for this skill: ${dirname(location)}`,
        "Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory."
      ].join("\n")
