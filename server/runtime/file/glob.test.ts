import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "vitest"
import { Glob, type GlobOptions } from "#server/runtime/file/glob.ts"
import { folderWith } from "#test/tool.ts"

const cwd = folderWith({ "agent/审稿.md": "", "agents/deep/b.md": "", "agent/.hidden.md": "", "other/c.md": "" })
symlinkSync(join(cwd, "other"), join(cwd, "agent/linked"))
symlinkSync(cwd, join(cwd, "other/circle"))
symlinkSync("nowhere", join(cwd, "agent/broken.md"))

it.each<[string, GlobOptions, readonly string[]]>([
  ["{agent,agents}/**/*.md", {}, ["agent/审稿.md", "agents/deep/b.md"]],
  ["agent/*.md", { dot: true }, ["agent/.hidden.md", "agent/审稿.md"]],
  ["agent/**/*.md", { symlink: true }, ["agent/linked/c.md", "agent/审稿.md"]],
  ["agents/*", { include: "all" }, ["agents/deep"]],
  ["{other/c,agents/deep/b}.md", { absolute: true }, [join(cwd, "agents/deep/b.md"), join(cwd, "other/c.md")]],
  ["*", { cwd: join(cwd, "missing") }, []]
])("finds %s with %j", async (pattern, options, expected) => {
  assert.deepStrictEqual(await Glob.scan(pattern, { cwd, ...options }), expected)
})
