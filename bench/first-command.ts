// Measures how long the first command waits in a folder with much data, until a copy of it is stored for undo.

import { randomBytes } from "node:crypto"
import { cpSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { measureSteps } from "#bench/turn.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/**
 * Describes the files beside the thesis: 300 files of 1,900,000 bytes are 570 MB.
 */
interface Data {
  readonly count: number
  readonly bytes: number
  readonly ending: string
}

/** Data that can't be compressed, beside a thesis. */
const folderOf = ({ count, bytes, ending }: Data) =>
  Effect.acquireRelease(
    Effect.sync(() => {
      // The directory for temporary files can be behind a symbolic link. The real path is the one
      // that a process started in the folder sees.
      const root = realpathSync(mkdtempSync(join(tmpdir(), "quorvel-bench-")))
      mkdirSync(join(root, "资料"))
      for (let index = 0; index < count; index++) {
        writeFileSync(join(root, "资料", `${index}.${ending}`), randomBytes(bytes))
      }
      writeFileSync(join(root, "论文.tex"), "原文\n")
      return root
    }),
    (root) => Effect.sync(() => rmSync(root, { recursive: true, force: true }))
  )

/** Also makes sure that the command can be undone. */
export const firstCommand = (program: string, data: Data): Side =>
  Effect.map(folderOf(data), (project) =>
    Effect.gen(function* () {
      // Model and server are started anew for each figure and stopped by the scope at the end, so
      // the command is the first one each time. Only the project folder is kept between the runs.
      const model = yield* startModel
      const server = yield* startServer({ program, project, model: model.url })
      const session = yield* Effect.promise(() => server.session())
      const command = { call: "bash", with: { command: "echo 改过 > 论文.tex" } }
      const [ms] = yield* measureSteps(
        server,
        model,
        () => command,
        1,
        async () => void (await server.prompt(session, "Go on."))
      )
      // This is not part of the measured time. Going back to the first message undoes the whole
      // turn, which also restores the thesis for the next run.
      yield* Effect.promise(async () => {
        const [question] = await server.messages(session)
        await server.request("POST", `/session/${session.id}/revert`, { messageID: question!.info.id })
      })
      // If the old text is not back, the row fails instead of showing the time of a command that
      // can't be undone.
      if (readFileSync(join(project, "论文.tex"), "utf8") !== "原文\n")
        throw new Error("The thesis was not taken back.")
      return ms!
    }).pipe(Effect.scoped)
  )

/** The minimum of work: copying the data. */
export const copy = (data: Data): Side =>
  Effect.map(folderOf(data), (project) =>
    Effect.sync(() => {
      // Only the copying is timed. The copy is deleted afterwards, so that the next run again
      // writes into a folder that doesn't exist.
      const start = performance.now()
      cpSync(join(project, "资料"), join(project, "副本"), { recursive: true })
      const ms = performance.now() - start
      rmSync(join(project, "副本"), { recursive: true })
      return ms
    })
  )
