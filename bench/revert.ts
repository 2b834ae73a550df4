// Reverts turns that have changed or created many files.

import { execFileSync } from "node:child_process"
import { existsSync, globSync, readFileSync, renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { withConversation } from "#bench/conversation.ts"
import { projectOf, type Side } from "#bench/side.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/**
 * The model, project and server are prepared once, and the effect that is returned does one run
 * with them. Each run adds a line to all files through a real tool call, and times only the
 * request that takes the turn back. `files` has to be at least 2, because the check reads 0/1.txt
 * and index 0 becomes 0/0.csv.
 */
export const revert = (program: string, files: number): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const project = yield* projectOf(files)
    const server = yield* startServer({ program, project, model: model.url })
    return Effect.promise(async () => {
      model.say({ call: "bash", with: { command: 'for file in */*; do echo 改过 >> "$file"; done' } }, "Done.")
      const session = await server.session()
      await server.prompt(session, "Change them all.")
      // The session is new in each run, so its first message is the prompt that started the turn.
      const [question] = await server.messages(session)
      const start = performance.now()
      await server.request("POST", `/session/${session.id}/revert`, { messageID: question!.info.id })
      const ms = performance.now() - start
      // One file stands for all. Without this check, a revert that did nothing would count as a
      // very fast one.
      if (readFileSync(join(project, "0/1.txt"), "utf8").includes("改过")) throw new Error("Nothing was taken back.")
      return ms
    })
  })

/** Returns a command that writes this many files. Undo would compare names and texts with those of an earlier run. */
const writeNew = (files: number, run: number) =>
  `for d in $(seq ${files / 100}); do mkdir -p 结果/${run}-$d; for i in $(seq 100); do echo "${run},$d,$i,苍鹭" > 结果/${run}-$d/$i.csv; done; done`

/** The time of a turn that creates many files, or of its revert. */
export const newFiles = (program: string, files: number, figure: "turn" | "revert"): Side =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ program, model: model.url })
    // Lives as long as the server, so each run gets names and texts of its own: the first writes
    // to 结果/0-1, the second to 结果/1-1.
    let run = 0
    return Effect.promise(async () => {
      // `files` should be a multiple of 100, as whole folders are written: 300 gives three
      // folders, while 250 gives only two.
      model.say({ call: "bash", with: { command: writeNew(files, run++) } }, "Done.")
      const session = await server.session()
      const start = performance.now()
      await server.prompt(session, "Write them.")
      const end = performance.now()
      const [question] = await server.messages(session)
      await server.request("POST", `/session/${session.id}/revert`, { messageID: question!.info.id })
      if (existsSync(join(server.project, "结果"))) throw new Error("Nothing was taken back.")
      // The clock for "revert" starts at the end of the turn, so that figure also holds the
      // request for the messages and the check above.
      return figure === "turn" ? end - start : performance.now() - end
    })
  })

/** The minimum of work: the command alone, or moving its files away. */
export const newFilesAlone = (files: number, figure: "turn" | "revert"): Side =>
  Effect.map(projectOf(1), (cwd) => {
    let run = 0
    return Effect.sync(() => {
      const start = performance.now()
      execFileSync("bash", ["-c", writeNew(files, run++)], { cwd })
      const end = performance.now()
      // `run` has been raised by now, so the first run moves its files to 0/1-0, 0/1-1 and so on.
      // The number keeps later runs from overwriting them. Only empty folders stay in 结果, which
      // the pattern doesn't match, so each run finds just its own files.
      for (const [index, file] of globSync("结果/*/*", { cwd }).entries())
        renameSync(join(cwd, file), join(cwd, "0", `${run}-${index}`))
      return figure === "turn" ? end - start : performance.now() - end
    })
  })

/** Reverts the newest turn of a conversation with this many messages. */
export const revertAfter = (program: string, count: number): Side =>
  Effect.map(withConversation(program, count), ({ model, server, session }) =>
    Effect.promise(async () => {
      model.say({ call: "bash", with: { command: "echo 改过 >> 论文.md" } }, "Done.")
      const { info } = await server.prompt(session, "改一下。")
      // The answer names the message it replies to, which spares a request for the whole long
      // conversation.
      const messageID = info.role === "assistant" ? info.parentID : ""
      const start = performance.now()
      await server.request("POST", `/session/${session.id}/revert`, { messageID })
      const ms = performance.now() - start
      // The turn created this file, so taking it back means that the file is gone. The next run
      // then starts from the same state.
      if (existsSync(join(server.project, "论文.md"))) throw new Error("Nothing was taken back.")
      return ms
    })
  )

/** The minimum of work that a revert has to do: writing the files. */
export const rewrite = (files: number): Side =>
  Effect.map(projectOf(files), (cwd) =>
    Effect.sync(() => {
      // Listing the files counts too, as the clock starts before the pattern is resolved.
      const start = performance.now()
      for (const file of globSync("*/*", { cwd })) writeFileSync(join(cwd, file), "观察记录\n第二行\n")
      return performance.now() - start
    })
  )
