import { execFileSync } from "node:child_process"
import { assert, it } from "@effect/vitest"
import { commandEnvironment } from "#server/runtime/process/environment.ts"
import { which } from "#server/runtime/process/which.ts"
import { findLoop } from "#server/tool/shell/loop.ts"
import { skipWithout } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

const lists = [
  "{引言,结论}.tex a{b,}c ch{1..3}.tex {08..11} {3..1} {1..2,5}",
  "*.tex a.tex",
  "./*.tex",
  "*/ ./*/",
  "章节/* */一.tex",
  "第?章.tex ?.tex",
  "a=1 x:y 50% -1 a,b"
]

it.for(["bash", "zsh", "dash"])("knows all values for which %s runs a loop", async (name, { skip }) => {
  skipWithout("a Unix shell")
  const shell = which(name) ?? skip()
  const cwd = folderWith({ "a.tex": "", "b c.tex": "", "第一章.tex": "", "章节/一.tex": "", "data/a.csv": "" })
  const options = { cwd, env: commandEnvironment(), encoding: "utf8" } as const
  for (const list of lists) {
    const line = `for f in ${list}; do printf '%s\\n' "$f"; done`
    const printed = execFileSync(shell, ["-c", line], options).trimEnd().split("\n")
    const loop = await findLoop(line, shell, cwd)
    assert.includeMembers([...loop!.values], printed, list)
  }
})
