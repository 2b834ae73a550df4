import { isRecord } from "#common/json.ts"

export interface TrashRow {
  id: string
  path: string
  /** When the file is deleted permanently. Empty if it isn't. */
  expires: string
}

/** Returns undefined if the answer is malformed. */
export function latexTrash(page: unknown): TrashRow[] | undefined {
  if (!isRecord(page) || !Array.isArray(page["files"])) return undefined
  return page["files"]
    .filter(isRecord)
    .flatMap(({ id, path, purge_at }) =>
      typeof id === "string" && typeof path === "string"
        ? [{ id, path, expires: typeof purge_at === "string" ? purge_at : "" }]
        : []
    )
}
