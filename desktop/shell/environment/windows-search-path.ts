// Finds programs that were installed while the terminal was open: on Windows, a terminal keeps the search path that it
// was opened with. Without this, the app wouldn't find git or TeX after the restart that its message asks for.

import { delimiter } from "node:path"
import { readRegistryKey } from "#common/node/windows-registry.ts"
import { logFailure } from "#desktop/shell/log/log.ts"

const KEYS = ["HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment", "HKCU\\Environment"]

/** Returns the search path of this process, followed by the folders that only a new terminal would have. */
export async function currentSearchPath(own = process.env["PATH"] ?? "") {
  const saved = await Promise.all(KEYS.map(readSearchPath))
  const known = new Set(own.toLowerCase().split(delimiter))
  const added = saved.flatMap((path) => path.split(delimiter)).filter((folder) => !known.has(folder.toLowerCase()))
  return [own, ...added].join(delimiter)
}

async function readSearchPath(key: string) {
  const values = await readRegistryKey(key).catch(logFailure("main", `failed to read ${key}`))
  const [, path = ""] = Object.entries(values ?? {}).find(([name]) => name.toLowerCase() === "path") ?? []
  return path
}
