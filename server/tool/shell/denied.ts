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
export async function findDeniedEdits(
  commands: readonly ShellCommand[],
  { instance, rules: allRules, placesOf, toNative }: Options
): Promise<readonly string[]> {
  // Many deny all edits and still want to be asked about commands.
  const rules = rulesFor("edit", allRules).filter(({ pattern, action }) => pattern !== "*" || action !== "deny")
  const denials = rules.filter(({ action }) => action === "deny")
  if (denials.length === 0) return []
  const place = fileRoot(instance)
  const isDenied = (path: string) => evaluateFile("edit", projectPath(instance, path), place, rules).action === "deny"
  const protectedFolders = denials
    .map(({ pattern }) => pattern.replace(/[^\\/]*[*?].*$/s, ""))
    .flatMap((folder) => [resolve(place.root, folder), resolve(instance.directory, folder)])

  /** Returns what is denied of a file or folder that a command changes, as it is written or with links resolved. */
  const findDenied = async (path: string, takesAll: boolean) => {
    const isLocal = !isOnOtherHost(instance.directory, path)
    const isFolder = isLocal && (await isDirectory(path))
    const paths = isLocal ? [resolve(path), await resolveLinks(path)] : [path]
    const inside = protectedFolders.filter(
      (folder) => takesAll && paths.some((one) => contains(one, folder) || Wildcard.match(folder, one))
    )
    return [...paths.map((one) => (isFolder ? join(one, "*") : one)), ...inside.map((one) => join(one, "*"))]
      .filter(isDenied)
      .map((one) => projectPath(instance, one))
  }

  const denied = new Set<string>()
  for (const command of commands.filter(({ isGuess }) => !isGuess)) {
    const takesAll = removers.test(bareName(command.words[0]?.value ?? ""))
    for (const name of await Promise.all(changedPaths(command).map(toNative))) {
      const paths = (placesOf.get(command) ?? []).map((folder) => joinUnresolved(folder, name))
      const found = await Promise.all(paths.map((path) => findDenied(path, takesAll)))
      // After `cd -`, the folder is only one of several.
      if (found.every((names) => names.length > 0)) for (const one of found.flat()) denied.add(one)
    }
  }
  return [...denied]
}

/** Programs that remove or move a folder with all that lies in it. */
const removers = /^(rm|mv|del|erase|rd|rmdir|ri|ren|rni|move|mi|(remove|move|rename)-item)$/i
