import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Config } from "#server/config/config.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { SkillTool } from "#server/tool/skill.ts"
import { instanceIn } from "#test/instance.ts"
import { callTool, folderWith } from "#test/tool.ts"

const named = (name: string, text: string) => `---\nname: ${name}\n---\n\n${text}\n`
const root = folderWith({
  ".kestrune/skills/cite/SKILL.md": named("引用", "outer"),
  ".kestrune/skills/nameless/SKILL.md": "no name",
  ".kestrune/skills/numbered/SKILL.md": named("12", "no text"),
  ".kestrune/skills/empty.md": "",
  ".kestrune/skills/plain.md": "plain",
  "章/.kestrune/skill/cite/SKILL.md": named("引用", "Year\n\nlast."),
  "章/.kestrune/skill/cite/.样式": "",
  "章/.kestrune/skill/cite/inner/SKILL.md": "",
  "章/mine/many/SKILL.md": named("many", ""),
  ...Object.fromEntries(Array.from({ length: 25 }, (_, index) => [`章/mine/many/${index}.py`, ""]))
})
const directory = join(root, "章")
const config = Layer.mock(Config, {
  get: () => Effect.succeed({ skills: { paths: ["mine", "gone"] } }),
  isProjectTrusted: () => Effect.succeed(true),
  directories: () => Effect.succeed([join(directory, ".kestrune"), join(root, ".kestrune")])
})
const skills = Effect.provide(LayerNode.compile(Skill.node, [[Config.node, config]]))
const load = (name: string) => callTool(Effect.orDie(skills(SkillTool)), { name }, { directory })

it.live("lists all skills, and those that an agent's rules allow", () =>
  Effect.gen(function* () {
    const permission = [{ permission: "skill", pattern: "pl*", action: "deny" as const }]
    const found = yield* Skill.use(({ all, available }) => Effect.all([all(), available({ permission })])).pipe(
      Effect.provideService(InstanceRef, instanceIn(directory, yield* Effect.scope))
    )
    assert.deepStrictEqual(
      found.map((list) => list.map(({ name }) => name)),
      [
        ["引用", "plain", "many"],
        ["引用", "many"]
      ]
    )
  }).pipe(skills)
)

it.live("loads the nearest of several skills with one name, with a sample of its files", () =>
  Effect.gen(function* () {
    const dir = join(directory, ".kestrune/skill/cite")
    const { output, asks } = yield* load("引用")
    assert.deepStrictEqual(asks, [{ permission: "skill", patterns: ["引用"], always: ["引用"], metadata: {} }])
    assert.include(output, `# Skill: 引用\n\nYear\n\nlast.\n\nBase directory for this skill: ${dir}\n`)
    assert.include(output, `<skill_files>\n<file>${join(dir, ".样式")}</file>\n</skill_files>`)
    assert.lengthOf((yield* load("many")).output.match(/<file>/g) ?? [], 10)
    const error = yield* Effect.catchDefect(load("../mine/many"), Effect.succeed)
    assert.match(String(error), /not found. Available skills: 引用, plain, many/)
  })
)
