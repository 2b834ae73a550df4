/*
 * Builds the real Command layer on fake sources and checks which source wins each name. The fake
 * MCP server starts disconnected, and flipping one flag in the middle of the test makes the cached
 * commands stale, so the order of the steps matters. A counter in the replies shows that prompt
 * texts are not cached.
 */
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
    const find = { client: "lab", name: "find", arguments: [{ name: "a", required: true }, { name: "b" }] }
    const command = { review: { template: "Mine $2 $1" }, "lab:find": { template: "lost" } }
    const skill = (name: string) => ({ name, location: `/技能/${name}/SKILL.md`, content: "Do" })
    const sources = Layer.mergeAll(
      Layer.mock(Config, { get: () => Effect.succeed({ command }) }),
      Layer.mock(Skill, { all: () => Effect.succeed([skill("init"), skill("cite")]) }),
      Layer.succeed(McpPrompts, {
        list: () =>
          Effect.sync(() => {
            const prompts = isConnected ? { "lab:find": find } : {}
            // Compares the flag now with the list as it was made. A list from before the
            // connection lacks "lab:find", so once the flag is true this gives true === false, and
            // the commands are built again.
            return { prompts, isCurrent: () => isConnected === "lab:find" in prompts }
          }),
        text: (_, args) => Effect.sync(() => `${JSON.stringify(args)} ${++fetched}`)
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
      const typed = { $1: "苍鹭", $2: "春" }
      const templateWith = (values: Partial<typeof typed>) =>
        commands.template(prompt!, (name) => values[name as keyof typeof typed] ?? "")
      // The argument a is required, so it is sent even when empty, while the empty b is dropped.
      // The numbers 1 and 2 prove a separate request for each run.
      assert.deepStrictEqual(
        [yield* templateWith(typed), yield* templateWith({})],
        ['{"a":"苍鹭","b":"春"} 1', '{"a":""} 2']
      )
      assert.match(yield* commands.template(cite!, String), /^Do\n\nBase directory for this skill: \/技能\/cite\n/)
    }).pipe(
      Effect.provide(Layer.provide(Command.layer, sources)),
      Effect.provideService(InstanceRef, instanceIn("/论文 $&", yield* Effect.scope))
    )
  })
)
