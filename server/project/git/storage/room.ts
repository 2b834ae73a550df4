// Decides which new files are stored if a folder holds too much to keep a copy of all.

import { dirname, extname } from "node:path"

/** By name relative to the working tree. */
export type Sizes = ReadonlyMap<string, number>

export const totalSize = (sizes: Sizes) => [...sizes.values()].reduce((sum, size) => sum + size, 0)

/**
 * Returns the new files for which there is room beside those that are stored already. Whatever lies beside it, what the
 * user writes has to be stored. So the files come first of whose kind their folder holds the fewest bytes, and among
 * them the smallest: a thesis before the photos, and notes before the pages of a downloaded site.
 */
export function chooseFitting(added: Sizes, stored: Sizes, maxBytes: number) {
  const all = Array.from([...stored, ...added], ([name, size]) => ({ name, size, kind: kindOf(name) }))
  const bytes = new Map<string, number>()
  for (const { size, kind } of all) bytes.set(kind, (bytes.get(kind) ?? 0) + size)
  const fitting = new Set<string>()
  let remainingBytes = maxBytes
  for (const { name, size } of all.toSorted(
    (one, other) => bytes.get(one.kind)! - bytes.get(other.kind)! || one.size - other.size
  )) {
    if (size > remainingBytes) continue
    remainingBytes -= size
    if (added.has(name)) fitting.add(name)
  }
  return fitting
}

const kindOf = (name: string) => `${dirname(name)}/${extname(name).toLowerCase()}`
