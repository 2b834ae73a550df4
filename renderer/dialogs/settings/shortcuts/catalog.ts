// Lists, groups and searches the commands that can have a shortcut, and finds conflicts between them.

import { bestMatches } from "#renderer/kit/list/matches.ts"
import { type Commands, DEFAULT_PALETTE_KEYBIND, PALETTE_ID } from "#renderer/platform/command/command.ts"
import { parseKeybind } from "#renderer/platform/command/keybind.ts"

interface Shortcut {
  id: string
  title: string
  /** The user's shortcut, or else the command's default. */
  keybind: string | undefined
  /** Can't be changed, but its keys are taken. */
  hidden?: boolean | undefined
}

/** In display order. */
export const GROUPS = ["general", "session", "navigation", "modelAndAgent", "prompt", "terminal"] as const
type Group = (typeof GROUPS)[number]

const PREFIXES: readonly (readonly [RegExp, Group])[] = [
  [/^terminal\./, "terminal"],
  [/^(model|agent|mcp)\./, "modelAndAgent"],
  [/^(file|fileTree)\./, "navigation"],
  [/^prompt\./, "prompt"],
  [/^(session|message|permissions|steps|review)\./, "session"]
]

const groupFor = (id: string) => PREFIXES.find(([prefix]) => prefix.test(id))?.[1] ?? "general"

/** An override for an unknown command is listed by its id, so that the user can see and change it. */
export function listFor(
  commands: Pick<Commands, "catalog" | "options">,
  overrides: Readonly<Record<string, string>>,
  paletteTitle: string
) {
  const list = new Map<string, Shortcut>()
  const add = (id: string, title: string, keybind?: string, hidden?: boolean) =>
    list.set(id, { id, title, keybind: overrides[id] ?? keybind ?? list.get(id)?.keybind, hidden })

  for (const { id, title, keybind, hidden } of [...commands.catalog, ...commands.options]) {
    const isListed = list.get(id)?.hidden === false
    if (!id.startsWith("suggested.") && !(hidden && isListed)) add(id, title, keybind, hidden ?? false)
  }
  add(PALETTE_ID, paletteTitle, DEFAULT_PALETTE_KEYBIND)
  for (const id of Object.keys(overrides)) if (!list.has(id)) add(id, id)
  return list
}

/** Returns the ids of each group, sorted by title, or by relevance if a search matches titles or displayed keys. */
export function filteredFor(
  search: string,
  list: readonly Shortcut[],
  formatKeys: (id: string) => string,
  locale: string
) {
  const query = search.trim()
  const keys = [({ title }: Shortcut) => title, ({ id }: Shortcut) => formatKeys(id)]
  const listed = list.filter(({ hidden }) => !hidden)
  const found = query
    ? bestMatches(listed, query, keys)
    : listed.toSorted((one, other) => one.title.localeCompare(other.title, locale))
  return Map.groupBy(
    found.map(({ id }) => id),
    groupFor
  )
}

export function conflictsOf(keybind: string, id: string, list: readonly Shortcut[]) {
  const wanted = signatures(keybind)
  return list.filter((other) => other.id !== id && signatures(other.keybind).some((used) => wanted.includes(used)))
}

/** Returns one spelling for each combination, with "mod" resolved. */
const signatures = (keybind: string | undefined) =>
  parseKeybind(keybind).map(({ ctrl, alt, shift, meta, key }) => [ctrl, alt, shift, meta, key].join())
