import { join } from "node:path"
import { assert, it } from "vitest"
import { ignoreList } from "#server/project/watcher/ignore.ts"
import { Path } from "#server/runtime/global.ts"

const inHome = (name: string) => join(Path.home, name)

it.each<[NodeJS.Platform, string, string, boolean]>([
  ["darwin", "", "Library", true],
  ["darwin", "Documents", "Documents", false],
  ["darwin", "Library", "Library/Application Support/com.apple.TCC", true],
  ["win32", "", "OneDrive", true],
  ["win32", "papers", "OneDrive", false],
  ["linux", "", "Documents", false]
])("on %s, a watch of ~/%s ignores ~/%s: %s", (platform, directory, path, expected) =>
  assert.strictEqual(ignoreList(inHome(directory), [], platform).includes(inHome(path)), expected)
)
