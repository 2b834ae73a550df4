import type { DiffRecord } from "#renderer/review/diff/record.ts"

export type ChangeKind = "add" | "del" | "mix"

/** How each changed file has changed, and each folder above one. */
export function reviewDiffKinds(diffs: readonly Pick<DiffRecord, "file" | "status">[]) {
  const kinds = new Map<string, ChangeKind>()
  for (const { file, status } of diffs) {
    const [path, kind] = [
      normalizePath(file),
      status === "added" ? "add" : status === "deleted" ? "del" : "mix"
    ] as const
    kinds.set(path, kind)
    for (const { index } of path.matchAll(/\//g)) {
      const folder = path.slice(0, index)
      kinds.set(folder, (kinds.get(folder) ?? kind) === kind ? kind : "mix")
    }
  }
  return kinds
}

/** Segments joined by "/", with none at either end. */
export const normalizePath = (path: string) => path.replace(/[\\/]{2,}|\\/g, "/").replace(/^\/|\/$/g, "")
