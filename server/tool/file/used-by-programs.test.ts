import { homedir } from "node:os"
import { delimiter, join } from "node:path"
import { assert, it } from "vitest"
import { Path } from "#server/runtime/global.ts"
import { isUsedByPrograms } from "#server/tool/file/used-by-programs.ts"

it.each([
  [".config/git/config", true],
  [".local/share/论文.csv", true],
  ["AppData/Roaming/Code/User/settings.json", true],
  ["bin/git.cmd", true],
  ["summary.md", false],
  ["Library/Mobile Documents/论文.tex", false],
  ["AppData/Local/Temp/图.py", false]
])("in the home directory, programs use %s by themselves: %s", (name, expected) => {
  const path = process.env["PATH"]
  process.env["PATH"] = [path, join(homedir(), "bin")].join(delimiter)
  const isUsed = isUsedByPrograms(join(homedir(), name))
  process.env["PATH"] = path
  assert.strictEqual(isUsed, expected)
})

it("the agent's own files are in hidden folders, but no program uses them", () => {
  for (const folder of [Path.toolOutput, Path.tmp, join(Path.data, "plans")])
    assert.isFalse(isUsedByPrograms(join(folder, "a.md")))
})
