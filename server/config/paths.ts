// Where configuration lies.

import { join } from "node:path"
import { Effect } from "effect"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Path } from "#server/runtime/global.ts"

const folderName = ".kestrune"
const fileNames = ["kestrune.json", "kestrune.jsonc"]

/** The settings files that a folder may hold; the second outranks the first. */
export const filesOf = (folder: string) => fileNames.map((name) => join(folder, name))

/** Files that say what git and this server run and allow; whoever writes them can do anything later. */
export const isSettingsFile = (path: string) =>
  /(^|\/)(\.git|\.kestrune)(\/|$)|(^|\/)kestrune\.jsonc?$|^config\.json$/i.test(path.replaceAll("\\", "/"))

/** The file of a folder that takes new settings. */
export const mainFile = Effect.fnUntraced(function* (folder: string) {
  const fs = yield* FSUtil
  const [plain = "", commented = ""] = filesOf(folder)
  return (yield* fs.existsSafe(commented)) ? commented : plain
})

/** What the folders from `directory` up to `worktree` hold under one of the names, innermost first. */
const findInProject = Effect.fnUntraced(function* (
  targets: ReadonlyArray<string>,
  directory: string,
  worktree: string
) {
  const fs = yield* FSUtil
  return yield* fs.up({ targets, start: directory, stop: worktree })
})

/** The settings files of the project, outermost first. */
export const projectFiles = (directory: string, worktree: string) =>
  Effect.map(findInProject(fileNames.toReversed(), directory, worktree), (files) => files.toReversed())

/** The configuration folders of the project, innermost first. */
export const projectFolders = (directory: string, worktree: string) => findInProject([folderName], directory, worktree)

export const homeFolder = () => join(Path.home, folderName)

/** The folder in which an administrator lays down settings for everybody on a computer. */
export const managedConfigDir = (platform: NodeJS.Platform = process.platform) => {
  const { KESTRUNE_TEST_MANAGED_CONFIG_DIR: forTests, ProgramData: programData } = process.env
  if (forTests) return forTests
  if (platform === "darwin") return "/Library/Application Support/kestrune"
  return platform === "win32" ? `${programData || "C:\\ProgramData"}\\kestrune` : "/etc/kestrune"
}
