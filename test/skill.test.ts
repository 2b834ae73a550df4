// A skill outside of the project, and what the agent may do in its folder.

import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import type { PermissionRequest } from "#common/records/permission.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { folderWith } from "#test/tool.ts"
import { useTools } from "#test/use-tools.ts"

it.live(
  "the agent reads a skill's files without asking, but asks before it changes one or follows a link out of the folder",
  () =>
    Effect.gen(function* () {
      const home = folderWith({
        "技能/cite/SKILL.md": "---\nname: cite\n---\n",
        "技能/cite/样式.md": "GB/T 7714",
        key: "k"
      })
      const inSkill = (name: string) => join(home, "技能/cite", name)
      symlinkSync(join(home, "key"), inSkill("link"))
      const model = yield* startModel
      const server = yield* startServer({
        model: model.url,
        config: { skills: { paths: [join(home, "技能")] }, permission: { edit: "allow", bash: "allow" } }
      })

      yield* Effect.promise(async () => {
        const [read] = await useTools(server, model, ["read", { filePath: inSkill("样式.md") }])
        assert.include(read?.output, "GB/T 7714")

        void useTools(
          server,
          model,
          ["read", { filePath: inSkill("link") }],
          // First, because a command waits for the edits before it.
          ["bash", { command: `rm ${inSkill("样式.md")}` }],
          ["write", { filePath: inSkill("new.md"), content: "x" }]
        ).catch(() => {})
        await vi.waitFor(async () => {
          const asks = await server.request<readonly PermissionRequest[]>("GET", "/permission")
          assert.deepStrictEqual(
            asks.map(({ permission }) => permission),
            Array(3).fill("external_directory")
          )
        }, 20_000)
      })
    })
)
