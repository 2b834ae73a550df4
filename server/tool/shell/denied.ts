// Finds the files that a line changes although a rule denies that. A permission for its commands doesn't lift the denial.

import { join, resolve } from "node:path"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { evaluateFile, rulesFor } from "#server/config/permission/rule.ts"
import { Wildcard } from "#server/config/permission/wildcard.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { contains, isOnOtherHost } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { fileRoot, type ProjectFolders, projectPath } from "#server/tool/external-directory.ts"
import { bareName, type ShellCommand } from "#server/tool/shell/command.ts"
import { changedPaths, joinUnresolved } from "#server/tool/shell/folder.ts"

interface Options {
  readonly instance: ProjectFolders
  readonly rules: PermissionRuleset
  readonly placesOf: ReadonlyMap<ShellCommand, readonly string[]>
  readonly toNative: (path: string) => string | Promise<string>
}

/**
 * Returns the names as the rules see them, with "*" for all that lies in a folder. Words that only might be commands
 * don't count: a commit's message may say "mv data".
 */
export async function findDeniedEdits(commands: readonly ShellCommand[], options: Options) {
  const { instance } = options
  // Many deny all edits and still want to be asked about commands.
  const rules = rulesFor("edit", options.rules).filter(({ pattern, action }) => pattern !== "*" || action !== "deny")
  const denials = rules.filter(({ action }) => action === "deny")
  if (denials.length === 0) return []
  const place = fileRoot(instance)
  const isDenied = (path: string) => evaluateFile("edit", projectPath(instance, path), place, rules).action === "deny"
  const protectedFolders = denials
    .map(({ pattern }) => pattern.replace(/[^\\/]*[*?].*$/s, ""))
    .flatMap((folder) => [resolve(place.root, folder), resolve(instance.directory, folder)])

  const found = await Promise.all(
    commands
      .filter(({ isGuess }) => !isGuess)
      .map(async (command) => {
        const takesAll = removers.test(bareName(command.words[0]?.value ?? ""))
        const changed = (await placesOfChanges(command, options)).flatMap(({ path, isFolder }) => [
          isFolder ? join(path, "*") : path,
          ...protectedFolders
            .filter((folder) => takesAll && (contains(path, folder) || Wildcard.match(folder, path)))
            .map((folder) => join(folder, "*"))
        ])
        return changed.filter(isDenied)
      })
  )
  return [...new Set(found.flat().map((path) => projectPath(instance, path)))]
}

/** Returns the files and folders that a command changes, as they are written and with links resolved. */
async function placesOfChanges(command: ShellCommand, { instance, placesOf, toNative }: Options) {
  const names = await Promise.all(changedPaths(command).map(toNative))
  const paths = (placesOf.get(command) ?? []).flatMap((folder) => names.map((name) => joinUnresolved(folder, name)))
  const found = paths.map(async (path) => {
    if (isOnOtherHost(instance.directory, path)) return [{ path, isFolder: false }]
    const isFolder = await isDirectory(path)
    return [resolve(path), await resolveLinks(path)].map((one) => ({ path: one, isFolder }))
  })
  return (await Promise.all(found)).flat()
}

/** Programs that remove or move a folder with all that lies in it. */
const removers = /^(rm|mv|del|erase|rd|rmdir|ri|ren|rni|move|mi|(remove|move|rename)-item)$/i
