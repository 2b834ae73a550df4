// Reverts a turn that has changed many files.

import { globSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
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

/** The minimum of work that a revert has to do: writing the files. */
export const rewrite = (files: number): Side =>
  Effect.map(projectOf(files), (cwd) =>
    Effect.sync(() => {
      const start = performance.now()
      for (const file of globSync("*/*", { cwd })) writeFileSync(join(cwd, file), "观察记录\n第二行\n")
      return performance.now() - start
    })
  )
