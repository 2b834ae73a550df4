import { assert, it } from "vitest"
import { isSettingsFile } from "#server/config/paths.ts"

it.each([
  ["config.json", true],
  ["论文/config.json", true],
  ["实验/config.json", false],
  ["实验/Kestrune.jsonc", true],
  [".kestrune/agents/a.md", true],
  [".config/kestrune/plugins/a.js", true],
  ["kestrune.json. ", true],
  [".kestrune/plans/1-a.md", false]
])("with 论文 as the open folder, %s is a settings file: %s", (path, expected) => {
  assert.strictEqual(isSettingsFile(path, "论文"), expected)
})
