import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Command, McpPrompts } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { instanceIn } from "#test/instance.ts"

it.live("later commands replace earlier ones, skills replace none, and an MCP prompt is fetched for each run", () =>
  Effect.gen(function* () {
    let fetched = 0
    let isConnected = false
    const find = { client: "lab", name: "find", arguments: [{ name: "a" }, { name: "b" }] }
    const command = { review: { template: "Mine $2 $1" }, "lab:find": { template: "lost" } }
    const skill = (name: string) => ({ name, location: `/技能/${name}/SKILL.md`, content: "Do" })
    const sources = Layer.mergeAll(
      Layer.mock(Config, { get: () => Effect.succeed({ command }) }),
      Layer.mock(Skill, { all: () => Effect.succeed([skill("init"), skill("cite")]) }),
      Layer.succeed(McpPrompts, {
        list: () =>
          Effect.sync(() => {
            const prompts = isConnected ? { "lab:find": find } : {}
            return { prompts, isCurrent: () => isConnected === "lab:find" in prompts }
          }),
        messages: (_, { b }) =>
          Effect.succeed([{ content: { type: "image" } }, { content: { type: "text", text: `${b} ${++fetched}` } }])
      })
    )
    yield* Effect.gen(function* () {
      const commands = yield* Command
      assert.deepInclude(yield* commands.get("lab:find"), { source: "command" })
      isConnected = true
      const [init, review, prompt, cite, ...rest] = yield* commands.list()
      assert.deepStrictEqual(rest, [])
      assert.deepInclude(init, { source: "command", hints: ["$ARGUMENTS"] })
      assert.include(init?.template, "/论文 $&")
      assert.deepStrictEqual(review, { name: "review", source: "command", template: "Mine $2 $1", hints: ["$1", "$2"] })
      assert.deepInclude(prompt, { name: "lab:find", source: "mcp", hints: ["$1", "$2"] })
      assert.deepStrictEqual(
        [yield* commands.template(prompt!), yield* commands.template(prompt!)],
        ["\n$2 1", "\n$2 2"]
      )
      assert.match(yield* commands.template(cite!), /^Do\n\nBase directory for this skill: \/技能\/cite\n/)
    }).pipe(
      Effect.provide(Layer.provide(Command.layer, sources)),
      Effect.provideService(InstanceRef, instanceIn("/论文 $&", yield* Effect.scope))
    )
  })
)
