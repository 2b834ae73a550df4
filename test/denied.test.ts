// What the user's rules deny doesn't happen, in both runtimes, and the model is told why.

import { readdirSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { sh } from "#test/repository.ts"
import { scriptedConfig, startServer, toolResultText, toolStates } from "#test/server.ts"
import { skipWithout } from "#test/skip.ts"
import { startModel } from "#test/stand-in/model.ts"
import { until } from "#test/with-session.ts"

const permission = { edit: { 数据: "deny" }, bash: { "*": "allow", "git push *": "deny" } } as const
const lines = ["echo 2 > 数据/b.csv", "mv 数据 旧数据", "git -C . push origin HEAD:main", "git p origin HEAD:main"]

it.live.each(["first", "second"])("in the %s runtime, no tool writes into a denied folder or pushes", (runtime) =>
  Effect.gen(function* () {
    skipWithout("a Unix shell")
    const model = yield* startModel
    const settings = JSON.stringify({ ...scriptedConfig(model.url), permission })
    const files = { "kestrune.json": settings, "数据/a.csv": "1\n" }
    const server = yield* startServer({ model: model.url, config: { permission }, files })
    sh(
      server.project,
      `git init -q; git init -q --bare ../remote; git remote add origin ../remote; git config alias.p push
       git add 数据; git -c user.name=a -c user.email=a@a.test commit -qm a`
    )

    const isFirst = runtime === "first"
    const path = isFirst ? { filePath: "数据/b.csv" } : { path: "数据/b.csv" }
    const calls = [
      { call: "write", with: { ...path, content: "2" } },
      ...lines.map((command) => ({ call: isFirst ? "bash" : "shell", with: { command } }))
    ]
    model.say(...calls, "Done.")
    if (isFirst)
      for (const state of yield* toolStates(server)) assert.match(toolResultText(state), /has specified a rule/)
    else
      yield* Effect.promise(async () => {
        const session = await server.sessionV2()
        await server.request("POST", `/api/session/${session.id}/prompt`, { text: "Go on." })
        await until(() => model.requests.length > calls.length)
      })
    assert.lengthOf(model.requests, calls.length + 1)
    assert.deepStrictEqual(readdirSync(join(server.project, "数据")), ["a.csv"])
    assert.strictEqual(sh(server.project, "git ls-remote origin"), "")
  })
)
