// Reverts a turn that has changed many files.

import { existsSync, globSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { withConversation } from "#bench/conversation.ts"
import { projectOf, type Side } from "#bench/side.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

export const revert = (program: string, files: number): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const project = yield* projectOf(files)
    const server = yield* startServer({ program, project, model: model.url })
    return Effect.promise(async () => {
      model.say({ call: "bash", with: { command: 'for file in */*; do echo 改过 >> "$file"; done' } }, "Done.")
      const session = await server.session()
      await server.prompt(session, "Change them all.")
      const [question] = await server.messages(session)
      const start = performance.now()
      await server.request("POST", `/session/${session.id}/revert`, { messageID: question!.info.id })
      const ms = performance.now() - start
      if (readFileSync(join(project, "0/1.txt"), "utf8").includes("改过")) throw new Error("Nothing was taken back.")
      return ms
    })
  })

/** Reverts the newest turn of a conversation with this many messages. */
export const revertAfter = (program: string, count: number): Side =>
  Effect.map(withConversation(program, count), ({ model, server, session }) =>
    Effect.promise(async () => {
      model.say({ call: "bash", with: { command: "echo 改过 >> 论文.md" } }, "Done.")
      const { info } = await server.prompt(session, "改一下。")
      const messageID = info.role === "assistant" ? info.parentID : ""
      const start = performance.now()
      await server.request("POST", `/session/${session.id}/revert`, { messageID })
      const ms = performance.now() - start
      if (existsSync(join(server.project, "论文.md"))) throw new Error("Nothing was taken back.")
      return ms
    })
  )

/** The minimum of work that a revert has to do: writing the files. */
export const rewrite = (files: number): Side =>
  Effect.map(projectOf(files), (cwd) =>
    Effect.sync(() => {
      const start = performance.now()
      for (const file of globSync("*/*", { cwd })) writeFileSync(join(cwd, file), "观察记录\n第二行\n")
      return performance.now() - start
    })
  )
