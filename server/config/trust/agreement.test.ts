import { join } from "node:path"
import { assert, it } from "vitest"
import { type Agreement, makeSettingCheck } from "#server/config/trust/agreement.ts"
import { Path } from "#server/runtime/global.ts"

const plugin = { id: "plugin", folder: "/lab" }
const below = { id: "other", folder: "/lab/鸟" }
const lab = { directory: "/lab", root: "/lab" }
const inLab = { directory: "/lab/鸟", root: "/lab" }
const apart = { directory: "/lab/鸟", root: "/lab/鸟" }
const own = (folder: string) => ({ id: "own", folder: join(Path.home, folder) })

it.each<[string, readonly Agreement[], typeof lab, typeof plugin, boolean]>([
  ["a folder that nobody knows", [], lab, plugin, false],
  ["what was agreed to", [{ directory: "/lab", reach: "below", settings: ["plugin"] }], lab, plugin, true],
  ["what has changed since", [{ directory: "/lab", reach: "below", settings: ["former"] }], lab, plugin, false],
  ["a folder below", [{ directory: "/lab", reach: "below", settings: ["plugin"] }], apart, below, true],
  ["what has changed above", [{ directory: "/lab", reach: "below", settings: ["former"] }], inLab, plugin, false],
  ["a folder from before", [{ directory: "/lab", reach: "project" }], lab, plugin, true],
  ["another part of its repository", [{ directory: "/lab", reach: "project" }], inLab, below, true],
  ["the rest of its repository", [{ directory: "/lab/鸟", reach: "project" }], inLab, plugin, true],
  ["what was unpacked in a folder from before", [{ directory: "/lab", reach: "project" }], apart, below, false],
  ["the user's own words", [{ directory: "/lab", reach: "settings", settings: ["plugin"] }], lab, plugin, true],
  ["what lies beside them", [{ directory: "/lab", reach: "settings", settings: ["own"] }], lab, plugin, false],
  [
    "what was unpacked in the home directory",
    [{ directory: Path.home, reach: "below", settings: [] }],
    { directory: join(Path.home, "a"), root: join(Path.home, "a") },
    own("a"),
    false
  ]
])("%s", (_, agreements, folder, setting, expected) => {
  assert.strictEqual(makeSettingCheck(folder, agreements)(setting), expected)
})
