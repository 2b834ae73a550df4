import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { isGitPlaceholder } from "#common/node/apple-git.ts"

beforeEach(() => void vi.spyOn(process, "platform", "get").mockReturnValue("darwin"))
afterEach(() => void vi.restoreAllMocks())

test.each([
  ["has no tools", [], true],
  ["has Apple's tools", ["/Library/Developer/CommandLineTools"], false],
  ["has its own git first", ["/opt/homebrew/bin/git"], false],
  ["has its own git last", ["/usr/local/bin/git"], true]
])("on a Mac that %s, git only offers an installation: %s", (_, found, expected) => {
  const files = ["/usr/bin/git", ...found]
  const searchPath = "/opt/homebrew/bin:/usr/bin:/bin:/usr/local/bin"
  expect(isGitPlaceholder(searchPath, (path) => files.includes(path))).toBe(expected)
})
