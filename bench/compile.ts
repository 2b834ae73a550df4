// Compiles a Chinese paper after an edit: with the local services, and with the engine run by hand.

import { execFile } from "node:child_process"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { promisify } from "node:util"
import { Effect } from "effect"
import type { Row, Side } from "#bench/side.ts"
import { openServices } from "#desktop/local/services.ts"
import { hasTex } from "#scripts/system-packages.ts"

export const MAIN = "main.tex"
/**
 * The sentence fills one section, and paper repeats the section ten times, so that there are
 * several pages to typeset.
 */
const SECTION = `\\section{方法}\n${"图神经网络通过消息传递聚合邻居的特征。".repeat(60)}\n`

/** The number of the edit is on the first page, so that each PDF differs. */
const paper = (edit: number) =>
  `\\documentclass{ctexart}\\begin{document}\n第 ${edit} 稿\n${SECTION.repeat(10)}\\end{document}\n`

/**
 * Each side that uses this effect gets a directory of its own, which is deleted when the scope of
 * that side closes.
 */
const folder = Effect.acquireRelease(
  Effect.sync(() => mkdtempSync(join(tmpdir(), "quorvel-bench-"))),
  (path) => Effect.sync(() => rmSync(path, { recursive: true, force: true }))
)

const throughServices: Side = Effect.gen(function* () {
  const directory = yield* folder
  // Acquired after the folder and therefore released before it: the services are closed before
  // their directory is deleted.
  const { latex, compiler } = yield* Effect.acquireRelease(
    Effect.sync(() => openServices(directory)),
    (services) => Effect.promise(() => services.close())
  )
  const { id } = latex.projects.create({ title: "论文", engine: "xelatex", mainFile: MAIN }, [
    { path: MAIN, content: Buffer.from(paper(0)) }
  ])
  return Effect.promise(
    afterEachEdit(async (text) => {
      latex.files.write(latex.files.get(id, MAIN), text)
      let job = compiler.start(id)
      // Asks for the state of the job every 2 ms until it has an end, so the measured time can be
      // longer than the compilation by about that much.
      for (; job.finishedAt === null; job = compiler.get(id, job.id)) await setTimeout(2)
      if (job.status !== "success") throw new Error(`The paper did not compile: ${job.message}`)
    })
  )
})

export const compileByHand: Side = Effect.map(folder, (cwd) =>
  Effect.promise(
    afterEachEdit(async (text) => {
      writeFileSync(join(cwd, MAIN), text)
      // In nonstopmode the engine doesn't stop to ask at an error. If it exits with a failure, the
      // promise rejects and no figure is returned.
      await promisify(execFile)("xelatex", ["-interaction=nonstopmode", "-synctex=1", MAIN], { cwd })
    })
  )
)

/**
 * Without TeX the list is empty, and the report has no such row.
 */
export const compileRows: readonly Row[] = hasTex()
  ? [
      {
        work: "LaTeX: compile after an edit",
        unit: "ms",
        ours: throughServices,
        beside: compileByHand,
        referenceName: "by hand"
      }
    ]
  : []

/** Returns the time of one compilation in milliseconds. Each run compiles a new edit. */
export function afterEachEdit(compile: (text: string) => Promise<void>) {
  // Kept between the calls of the returned function. The first call compiles edit 1, which already
  // differs from edit 0, with which throughServices creates its project.
  let edits = 0
  return async () => {
    const start = performance.now()
    await compile(paper(++edits))
    return performance.now() - start
  }
}
