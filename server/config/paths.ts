// Locates the files and folders of the configuration.

import { dirname, join, posix, resolve } from "node:path"
import { Effect } from "effect"
import { normalizeFileNames } from "#common/safety/protected-file.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { fromHome, Path } from "#server/runtime/global.ts"
import { type Instance, projectRoot } from "#server/runtime/instance/instance.ts"

export const configFolderName = ".kestrune"
export const settingsFileNames = ["kestrune.json", "kestrune.jsonc"]

/** The settings files of a folder. The second overrides the first. */
export const settingsFilesOf = (folder: string) => settingsFileNames.map((name) => join(folder, name))

/**
 * Whether a file configures what git and this server may run. Anyone who can write it could run any program later. Both
 * arguments are relative to the project's root.
 */
export function isSettingsFile(path: string, openFolder: string) {
  const name = normalizeFileNames(path)
  if (/^\.kestrune\/plans\/[^/]+\.md$/.test(name)) return false
  if (["", openFolder].some((folder) => posix.join(normalizeFileNames(folder), "config.json") === name)) return true
  return /(^|\/)(\.git|\.kestrune|\.config\/kestrune)(\/|$)|(^|\/)kestrune\.jsonc?$/.test(name)
}

/** Returns the file in which new settings are written. */
export const mainSettingsFile = Effect.fnUntraced(function* (folder: string) {
  const fs = yield* FSUtil
  const [plain = "", commented = ""] = settingsFilesOf(folder)
  return (yield* fs.existsSafe(commented)) ? commented : plain
})

type ProjectFolders = Pick<Instance, "directory" | "worktree">

/**
 * Finds files by name in the open folder and its parents within the project, innermost first. Folders above the project
 * may belong to others.
 */
export const findInProject = Effect.fnUntraced(function* (targets: readonly string[], instance: ProjectFolders) {
  const fs = yield* FSUtil
  return yield* fs.up({ targets, start: instance.directory, stop: projectRoot(instance) })
})

/** The settings files of the project, outermost first. */
export const projectFiles = (instance: ProjectFolders) =>
  Effect.map(findInProject(settingsFileNames.toReversed(), instance), (files) => files.toReversed())

/**
 * Lists the configuration folders: the global one, those of the project from the inside out, the one in the home
 * directory, and the one from the environment.
 */
export const directories = Effect.fnUntraced(function* (instance: ProjectFolders) {
  const fs = yield* FSUtil
  const project = Flag.KESTRUNE_DISABLE_PROJECT_CONFIG ? [] : yield* findInProject([configFolderName], instance)
  const found = yield* Effect.filter([...project, homeConfigFolder()], fs.isDir)
  return [...new Set([Path.config, ...found, ...folderFromEnvironment()])]
})

/** Groups the folders by owner. In each group, later folders override earlier ones. */
export function groupByOwner(directories: readonly string[]) {
  const ownFolders = [Path.config, homeConfigFolder()].filter((folder) => directories.includes(folder))
  const namedFolders = folderFromEnvironment().filter((folder) => !ownFolders.includes(folder))
  const project = directories
    .filter((folder) => !ownFolders.includes(folder) && !namedFolders.includes(folder))
    .toReversed()
  return { ownFolders, project, namedFolders }
}

/** Returns the folders that are not part of the project. */
export function withoutProject(directories: readonly string[]) {
  const { project } = groupByOwner(directories)
  return directories.filter((folder) => !project.includes(folder))
}

/** The configuration folders that are part of the project. */
export const foldersOfProject = (instance: ProjectFolders) =>
  Effect.map(directories(instance), (found) => groupByOwner(found).project)

/** Whether a settings file belongs to the user: it applies to all folders, or KESTRUNE_CONFIG names it. */
export const isOwnFile = (path: string) =>
  [Path.config, homeConfigFolder()].includes(dirname(path)) ||
  (Flag.KESTRUNE_CONFIG !== undefined && resolve(Flag.KESTRUNE_CONFIG) === path)

export const sortByPrecedence = (directories: readonly string[]) => Object.values(groupByOwner(directories)).flat()

const homeConfigFolder = () => join(Path.home, configFolderName)
const folderFromEnvironment = () => (Flag.KESTRUNE_CONFIG_DIR ? [resolve(Flag.KESTRUNE_CONFIG_DIR)] : [])

/** Resolves a path in a setting: absolute, starting with "~/", or relative to a folder. */
export const resolveSettingPath = (folder: string, path: string) => resolve(folder, fromHome(path))

/** The folder with an administrator's settings for all users of a computer. */
export function managedConfigDir(platform: NodeJS.Platform = process.platform) {
  const { KESTRUNE_TEST_MANAGED_CONFIG_DIR: forTests, ProgramData: programData } = process.env
  if (forTests) return forTests
  if (platform === "darwin") return "/Library/Application Support/kestrune"
  return platform === "win32" ? `${programData || "C:\\ProgramData"}\\kestrune` : "/etc/kestrune"
}
