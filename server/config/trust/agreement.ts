// Decides whether the user's agreements cover a folder and its settings.

import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

export const reachLevels = ["settings", "project", "below"] as const
/**
 * What an agreement covers beyond the settings that it lists. "settings": nothing else; for settings that the user has
 * written through the server. "project": the rest of the project; for worktrees, and for projects from before the
 * server asked. "below": all subfolders.
 */
type Reach = (typeof reachLevels)[number]

export interface Agreement {
  readonly directory: string
  readonly reach: Reach
  /** Undefined until the folder is opened for the first time and its settings are known. */
  readonly settings?: readonly string[]
  /** For a worktree: the settings that the user had agreed to in its original folder. */
  readonly inherited?: readonly string[]
}

export interface FolderSetting {
  readonly id: string
  /** The folder that contains the setting. */
  readonly folder: string
  /** The user isn't asked about it alone: it is listed beside others, and stays off until the user has agreed to it. */
  readonly isOnlyListed?: boolean
}

export interface OpenFolder {
  readonly directory: string
  /** The root of the project. Settings above it are ignored. */
  readonly root: string
}

export function covers({ directory, reach }: Agreement, folder: OpenFolder) {
  if (reach === "settings" || !contains(directory, folder.directory)) return false
  // Trusting the home directory doesn't include everything that will ever be unpacked there.
  return contains(folder.root, directory) || (reach === "below" && !contains(directory, Path.home))
}

export const programKinds = ["lsp", "formatter", "mcp"] as const
/** Tools that the user has enabled for all folders, and that may run programs from this one. */
export type ProgramKind = (typeof programKinds)[number]

/** The id of a program in an agreement. Without a name, it stands for all programs of its kind. */
export const programId = (kind: ProgramKind, name?: string) => (name === undefined ? kind : `${kind} ${name}`)

export const agreedSettings = (folder: OpenFolder, agreements: readonly Agreement[]) =>
  agreements.flatMap((agreement) => (covers(agreement, folder) ? (agreement.settings ?? []) : []))

export function makeProgramCheck(folder: OpenFolder, agreements: readonly Agreement[]) {
  const agreedIds = new Set(agreedSettings(folder, agreements))
  return (kind: ProgramKind, name?: string) => agreedIds.has(programId(kind)) || agreedIds.has(programId(kind, name))
}

/** If a folder was reviewed before, new settings need a new agreement. */
export function makeSettingCheck(folder: OpenFolder, agreements: readonly Agreement[]) {
  const agreedIds = new Set(agreements.flatMap(({ settings = [] }) => settings))
  const isCovered = agreements.some((agreement) => covers(agreement, folder))
  const wasReviewed = (place: string) =>
    agreements.some(({ directory, settings }) => settings !== undefined && contains(place, directory))
  return ({ id, folder }: FolderSetting) => agreedIds.has(id) || (isCovered && !wasReviewed(folder))
}

/** Merges a new agreement for a folder into the existing one. */
export function mergeAgreements(existing: Agreement, added: Agreement): Agreement {
  // If the settings were listed, all others in a folder that was never reviewed would count as new.
  if (added.reach === "settings" && existing.settings === undefined) return existing
  const settings = existing.settings ?? added.settings
  const inherited = added.inherited ?? existing.inherited
  return {
    directory: existing.directory,
    reach: reachLevels[Math.max(reachLevels.indexOf(existing.reach), reachLevels.indexOf(added.reach))]!,
    ...(settings && { settings: [...new Set([...settings, ...(added.settings ?? [])])] }),
    ...(inherited && { inherited })
  }
}
