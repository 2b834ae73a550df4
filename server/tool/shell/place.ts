// Adds to the patterns of commands in which folders these run.

import { ruleInFolders } from "#common/safety/command-rule.ts"
import { nameInFolder } from "#server/tool/external-directory.ts"
import type { CommandPattern } from "#server/tool/shell/pattern.ts"

interface PlacedPattern extends CommandPattern {
  /** Relative to the open folder. */
  readonly folders: readonly string[]
}

export function placePatterns(
  patterns: readonly CommandPattern[],
  places: readonly string[],
  directory: string
): readonly PlacedPattern[] {
  const folders = places.map((place) => nameInFolder(directory, place))
  return patterns.map(({ pattern, always }) => ({
    pattern,
    always: always === undefined ? undefined : ruleInFolders(always, folders),
    folders
  }))
}

/** Returns the folders to name in the request. There are none if all commands run in the open folder. */
export function foldersToName(patterns: readonly PlacedPattern[]) {
  const folders = new Set(patterns.flatMap((pattern) => pattern.folders))
  return folders.size === 1 && folders.has(".") ? [] : [...folders]
}
