// The tool that loads a skill into the conversation.

import { dirname, resolve } from "node:path"
import { Effect, Schema } from "effect"
import type { SkillInfo } from "#common/records/skill.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { define } from "#server/tool/define.ts"
import type { ToolContext } from "#server/tool/tool.ts"

export const description = `Loads a skill: instructions for one kind of task, with the scripts, templates and references that come with them. The system prompt lists the available skills. When a task matches the description of one, load it before you begin and follow what it says. A skill that is in the conversation already need not be loaded again.`

const parameters = Schema.Struct({
  name: Schema.String.annotate({ description: "The name of the skill from available_skills" })
})

export const sampleSize = 10

export const SkillTool = define(
  "skill",
  Effect.gen(function* () {
    const ripgrep = yield* Ripgrep
    const skills = yield* Skill
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* ({ name }: typeof parameters.Type, context: ToolContext) {
        const skill = yield* skills.require(name)
        yield* context.ask({ permission: "skill", patterns: [name], always: [name], metadata: {} })
        const dir = dirname(skill.location)
        const sample = yield* ripgrep.find({ cwd: dir, pattern: "!**/SKILL.md", hidden: true, limit: sampleSize })
        const files = sample.map(({ path }) => resolve(dir, path))
        return {
          title: `Loaded skill: ${name}`,
          output: formatSkillContent(skill, dir, [files.map(fileTag).join("\n")]),
          metadata: { name, dir }
        }
      })
    }
  })
)

export const fileTag = (path: string) => `<file>${path}</file>`

export const formatSkillContent = ({ name, content }: SkillInfo, dir: string, files: readonly string[]) =>
  [
    `<skill_content name="${name}">`,
    `# Skill: ${name}`,
    "",
    content.trim(),
    "",
    `Base directory for this skill: ${dir}`,
    "Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.",
    "Note: file list is sampled.",
    "",
    "<skill_files>",
    ...files,
    "</skill_files>",
    "</skill_content>"
  ].join("\n")
