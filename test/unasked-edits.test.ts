// Commands that change a file of the project run without a question only where the file tools would ask none, and undo
// brings the file back.

import { truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { sh } from "#test/repository.ts"
import { scratchFolder } from "#test/scratch.ts"
import { skipWithout } from "#test/skip.ts"
import { until, withSession } from "#test/with-session.ts"

const agentWith = (permission: Record<string, "ask">) => ({ mode: "primary", permission }) as const
const config = {
  permission: {},
  agent: { editing: agentWith({ edit: "ask" }), writing: agentWith({ write: "ask" }) }
}
const files = {
  ".gitignore": "草稿/\n",
  "论文.tex": "引言\n",
  "笔记.md": "想法\n",
  "草稿/旧.md": "1\n",
  "AGENTS.md": "1\n"
}

/** Each command with the agent that runs it, and whether the user is asked. */
const cases = [
  ["build", "rm 笔记.md", false],
  // On macOS, `sed -i` has other arguments.
  ["build", "sed -i s/引言/绪论/ 论文.tex", process.platform === "darwin"],
  ["build", "cp 论文.tex 新稿.tex", false],
  ["editing", "sed -i s/绪论/引言/ 论文.tex", true],
  ["writing", "sed -i s/绪论/引言/ 论文.tex", true],
  ["build", "rm 草稿/旧.md", true],
  ["build", "cp 论文.tex 草稿/旧.md", true],
  ["build", "rm 录像.mp4", true],
  ["build", "cp 论文.tex AGENTS.md", true],
  ["build", "rm 别处/信.md", true],
  ["build", "sed -i s/1/2/ 信.md", true]
] as const

it.live("a command may change a file unasked only if the file tools may and undo brings it back", () => {
  skipWithout("a Unix shell")
  return withSession({ config, files }, async ({ model, server, session }) => {
    const elsewhere = scratchFolder({ "信.md": "1\n" })
    sh(server.project, `git init -q; ln -s '${elsewhere}' 别处; ln -s '${elsewhere}/信.md' 信.md`)
    writeFileSync(join(server.project, "录像.mp4"), "")
    truncateSync(join(server.project, "录像.mp4"), 101 * 1024 ** 2)

    model.otherwise = () => "done"
    const asks = () => server.request<readonly { readonly id: string }[]>("GET", "/permission")
    const isAsked = async (agent: string, command: string) => {
      model.say({ call: "bash", with: { command } })
      let hasEnded = false
      const parts = [{ type: "text", text: "go" }]
      const turn = server.request("POST", `/session/${session.id}/message`, { agent, parts })
      void turn.finally(() => (hasEnded = true))
      await until(async () => hasEnded || (await asks()).length > 0)
      const [request] = await asks()
      if (request) await server.request("POST", `/permission/${request.id}/reply`, { reply: "reject" })
      await turn
      return request !== undefined
    }
    const found: unknown[] = []
    for (const [agent, command] of cases) found.push([agent, command, await isAsked(agent, command)])
    assert.deepStrictEqual(found, [...cases])
  })()
})
