import { getFilename } from "#renderer/kit/path.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"

/** Whether there are files in a folder. Ignores hidden files, which the system's file manager creates too, and empty folders. */
export async function hasFiles(api: ServerApi, directory: string, path?: string): Promise<boolean> {
  const { data } = await api.file.list({ location: { directory }, path })
  const shown = data.filter((entry) => !getFilename(entry.path).startsWith("."))
  if (shown.some(({ type }) => type === "file")) return true
  for (const folder of shown) if (await hasFiles(api, directory, folder.path)) return true
  return false
}
