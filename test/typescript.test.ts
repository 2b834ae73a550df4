// Electron's Node can't run TypeScript. A switch of Node turns its support off here too.

import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

it.live("the user's tools and the agent's scripts in TypeScript run on a Node without TypeScript support", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({
      model: model.url,
      environment: { NODE_OPTIONS: "--no-experimental-strip-types" },
      files: {
        ".kestrune/tool/greet.ts": `import { name } from "../name.ts"
          export default { description: "Greets", args: {}, execute: async (_: unknown): Promise<string> => "你好，" + name }`,
        ".kestrune/name.ts": "export const name: string = '林'"
      }
    })
    model.say({ call: "greet", with: {} }, "Done.")
    yield* Effect.promise(async () => server.prompt(await server.session(), "Greet me."))
    assert.strictEqual(model.requests[1]?.body.messages.at(-1).content, "你好，林")
  })
)
