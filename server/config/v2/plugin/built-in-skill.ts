// The built-in skill, with which an agent can change the configuration of this server.

import type { PluginDefinition } from "#server/config/v2/plugin/host.ts"

/**
 * Needs only the `skill` part of the host and registers a single skill. The plugin's id and the
 * skill's name are separate: "skill" identifies the plugin, while the skill itself is called
 * "customize-kestrune". Renaming one doesn't rename the other.
 */
export const builtInSkillPlugin: PluginDefinition = {
  id: "skill",
  // The source carries the complete skill as an object instead of a place to search.
  // `configurationSkill` is a constant declared further down, which works because it is read only
  // when the callback runs, after the module has been evaluated. Placed directly in the plugin
  // object, the same reference would throw while the module loads.
  effect: ({ skill }) => skill.transform(({ source }) => source({ type: "embedded", skill: configurationSkill }))
}

/**
 * Nothing derives this text from the schemas or the loaders, so a change to setting names, folders
 * or precedence must be carried over by hand. In the permission example the last fitting rule
 * decides: "git status -s" fits "*" and then "git status *", so it is allowed, while "ls" fits
 * only "*" and is asked about. With "*" at the end, every command would be asked about.
 */
const configurationSkill = {
  name: "customize-kestrune",
  location: "/builtin/customize-kestrune.md",
  description:
    'Use only when the user edits or creates the agent server\'s own configuration ("kestrune.json", "kestrune.jsonc", files under ".kestrune/" or under "~/.config/kestrune/"), or creates or fixes agents, subagents, commands, skills, plugins, MCP servers or permission rules. Never use it for the user\'s own application code, or for a project that is not configuring the agent server itself.',
  content: `# Configuring the agent server

Settings are JSON with comments. A mistake in a file can keep the whole file from counting, so change no more than was asked for, keep the comments, and read the file again afterwards.

## Where settings lie

Each of these outranks those before it:

1. \`~/.config/kestrune/kestrune.json\` or \`kestrune.jsonc\`: for all projects
2. \`kestrune.json\` or \`kestrune.jsonc\` in the project, from its root down to the open folder
3. the same files in a \`.kestrune/\` folder of the project

Put what concerns one project into the project and everything else into the first place. Changes count for folders that are opened afterwards.

\`\`\`jsonc
{
  "model": "provider/model",
  "default_agent": "build",
  "instructions": ["docs/style.md"], // read along with AGENTS.md
  "permission": { "edit": "allow", "bash": { "*": "ask", "git status *": "allow", "rm *": "deny" } },
  "mcp": {
    "library": { "type": "local", "command": ["library-server", "--stdio"] },
    "archive": { "type": "remote", "url": "https://archive.example/mcp" }
  },
  "references": {
    "style": { "path": "~/papers/style", "description": "House style and sample papers" },
    "data": { "repository": "owner/repo", "branch": "main", "description": "The data of the study" }
  },
  "skills": { "paths": ["~/skills"], "urls": ["https://skills.example"] },
  "plugin": ["some-package@1.2.3", "./plugins/own.js"]
}
\`\`\`

Keys of providers don't belong into a project. \`{env:NAME}\` stands for an environment variable and \`{file:PATH}\` for the content of a file.

## Permission rules

An action is "allow", "ask" or "deny". Actions are \`read\`, \`edit\`, \`glob\`, \`grep\`, \`bash\`, \`task\`, \`skill\`, \`webfetch\`, \`websearch\`, \`external_directory\` and the names of tools. A rule for one of them may be a map from patterns to actions; \`*\` stands for any text. **The last rule that fits decides**, so the general ones come first. Loosen a rule only as far as the user has asked for, and say what it lets through.

## Agents

\`.kestrune/agents/NAME.md\`, or \`~/.config/kestrune/agents/NAME.md\` for all projects. The text is the agent's system prompt:

\`\`\`markdown
---
description: Checks citations against the bibliography
mode: subagent
permission:
  edit: deny
---

You check citations. …
\`\`\`

\`mode\` is "primary" (the user talks with it), "subagent" (other agents give it tasks) or "all". Further settings are \`model\`, \`variant\`, \`temperature\`, \`steps\`, \`color\`, \`hidden\` and \`disable\`. An agent that exists already, such as \`build\`, \`plan\`, \`general\` or \`explore\`, is changed by a file of its name.

## Commands

\`.kestrune/commands/NAME.md\` is run as \`/NAME\`. Its text is the prompt: \`$ARGUMENTS\` stands for all that follows the name, \`$1\`, \`$2\` for single words, \`@path\` brings in a file and \`!\\\`command\\\`\` the output of a command. Settings are \`description\`, \`agent\`, \`model\` and \`subtask\`.

## Skills

\`.kestrune/skills/NAME/SKILL.md\` with \`name\` and \`description\` in front, and instructions as text. The description decides when the skill is used: name the task and its signs. Scripts and references lie beside the file.

## Plugins

A \`.js\` or \`.ts\` file in \`.kestrune/plugins/\`, or a package that \`plugin\` names. It is code that runs with the user's rights as soon as the folder is opened: never add one that the user has not asked for.

\`\`\`js
export default {
  id: "house-style",
  // Changes what a folder offers to conversations under "/api/": agent, command, skill, reference, catalog.
  async setup({ agent }) {
    await agent.transform((agents) => agents.update("build", (build) => void (build.steps = 50)))
  },
  // Hooks into all other conversations.
  server: async () => ({
    "experimental.chat.system.transform": async (_input, output) => {
      output.system.push("Write dates as 2026-12-27.")
    }
  })
}
\`\`\`
`
}
