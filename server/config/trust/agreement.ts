// Whether what the user has agreed to so far speaks of a folder and its settings.

import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

export const reaches = ["settings", "project", "below"] as const
/**
 * How far an agreement goes beyond the settings that it lists: not at all, for those that the user has written through
 * the server; to the rest of the project, for one that she worked in before she could be asked; or to all that lies below
 * the folder.
 */
type Reach = (typeof reaches)[number]

export interface Agreement {
  readonly directory: string
  readonly reach: Reach
  /** Undefined until the folder is opened, and what it holds then is known. */
  readonly settings?: readonly string[]
  /** Of a checkout: what the user had agreed to in the folder that it was made of. */
  readonly inherited?: readonly string[]
}

export interface FolderSetting {
  readonly id: string
  /** The folder that has it. */
  readonly folder: string
}

export interface OpenFolder {
  readonly directory: string
  /** Settings count from here on down. */
  readonly root: string
}

export function covers({ directory, reach }: Agreement, folder: OpenFolder) {
  if (reach === "settings" || !contains(directory, folder.directory)) return false
  // Nobody who trusts the home directory means everything that will ever be unpacked there.
  return contains(folder.root, directory) || (reach === "below" && !contains(directory, Path.home))
}

export const programKinds = ["lsp", "formatter"] as const
/** Language servers and formatters that the user has switched on, and that would run what a folder brings for them. */
export type ProgramKind = (typeof programKinds)[number]

/** Among the settings of an agreement, one program or all of a kind, whatever the folder will have for them later. */
export const programId = (kind: ProgramKind, name?: string) => (name === undefined ? kind : `${kind} ${name}`)

export const agreedFor = (folder: OpenFolder, agreements: readonly Agreement[]) =>
  agreements.flatMap((agreement) => (covers(agreement, folder) ? (agreement.settings ?? []) : []))

export function agreedPrograms(folder: OpenFolder, agreements: readonly Agreement[]) {
  const known = new Set(agreedFor(folder, agreements))
  return (kind: ProgramKind, name?: string) => known.has(programId(kind)) || known.has(programId(kind, name))
}

/** What is new in a folder that was looked at before has to be asked for again. */
export function agreedIn(folder: OpenFolder, agreements: readonly Agreement[]) {
  const known = new Set(agreements.flatMap(({ settings = [] }) => settings))
  const isCovered = agreements.some((agreement) => covers(agreement, folder))
  const wasLookedAt = (place: string) =>
    agreements.some(({ directory, settings }) => settings !== undefined && contains(place, directory))
  return ({ id, folder }: FolderSetting) => known.has(id) || (isCovered && !wasLookedAt(folder))
}

/** What is agreed to of a folder once more is added to it. */
export function joined(known: Agreement, added: Agreement): Agreement {
  // Once they were listed, everything else in a folder that nobody has looked at yet would be new.
  if (added.reach === "settings" && known.settings === undefined) return known
  const settings = known.settings ?? added.settings
  const inherited = added.inherited ?? known.inherited
  return {
    directory: known.directory,
    reach: reaches[Math.max(reaches.indexOf(known.reach), reaches.indexOf(added.reach))]!,
    ...(settings && { settings: [...new Set([...settings, ...(added.settings ?? [])])] }),
    ...(inherited && { inherited })
  }
}
