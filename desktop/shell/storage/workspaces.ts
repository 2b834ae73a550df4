// Folders that the app makes for conversations without a project, and a fenced view of a conversation's files.

import { mkdir, readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path"
import { MAX_WORKSPACE_FILES, type WorkspaceFile } from "#common/bridge/quorvel.ts"
import { write } from "#desktop/shell/log/log.ts"
import { ACCOUNTS_FOLDER } from "./account/layout.ts"

const MAX_DEPTH = 5
const MAX_PREVIEW_BYTES = 50 * 1024 * 1024
const SKIPPED_FOLDERS = new Set(["node_modules", "__pycache__", "venv"])

/** `root` is an account's folder, or the user data folder where there are no accounts. */
export function createManagedWorkspaces(root: string) {
  const workspaces = join(root, "workspaces")

  /** Takes real paths. Nothing in another account's folder is permitted. */
  async function permission() {
    if (basename(dirname(root)) !== ACCOUNTS_FOLDER) return () => true
    const accounts = await realpath(dirname(root))
    return (target: string) => !isWithin(target, accounts) || isWithin(target, join(accounts, basename(root)))
  }

  async function ensure(id: string) {
    if (!/^[\w-]{1,128}$/.test(id)) throw new Error("Invalid workspace identifier")
    const folder = join(workspaces, id)
    await mkdir(folder, { recursive: true })
    if (!isWithin(await realpath(folder), await realpath(workspaces))) throw new Error("Invalid workspace directory")
    return folder
  }

  async function inspect(folder: string) {
    if (!isAbsolute(folder) || !isWithin(resolve(folder), workspaces)) return { managed: false }
    const [real, realRoot] = await Promise.allSettled([realpath(folder), realpath(workspaces)])
    const bothExist = real.status === "fulfilled" && realRoot.status === "fulfilled"
    return { managed: bothExist && isWithin(real.value, realRoot.value) }
  }

  async function resolveFolder(folder: string) {
    if (!isAbsolute(folder)) throw new Error("Invalid workspace directory")
    const real = await realpath(folder)
    if (!(await permission())(real)) throw new Error("Workspace belongs to another account")
    if (!(await stat(real)).isDirectory()) throw new Error("Not a directory")
    return real
  }

  async function resolveFile(folder: string, path: string) {
    if (!isAbsolute(folder) || !path || isAbsolute(path)) throw new Error("Invalid file path")
    const realFolder = await realpath(folder)
    const file = await realpath(resolve(realFolder, path))
    if (!isWithin(file, realFolder) || !(await permission())(file)) throw new Error("File is outside workspace")
    if (!(await stat(file)).isFile()) throw new Error("Not a file")
    return file
  }

  async function files(folder: string) {
    const top = await resolveFolder(folder)
    const isPermitted = await permission()
    const found: WorkspaceFile[] = []
    // Links are neither files nor folders here, so every path of the walk is a real one.
    async function walk(directory: string, depth: number) {
      for (const entry of await readdir(directory, { withFileTypes: true })) {
        const { name } = entry
        const path = join(directory, name)
        if (found.length === MAX_WORKSPACE_FILES) return
        if (name.startsWith(".") || SKIPPED_FOLDERS.has(name) || !isPermitted(path)) continue
        try {
          if (entry.isDirectory() && depth < MAX_DEPTH) await walk(path, depth + 1)
          if (!entry.isFile()) continue
          const { size, mtimeMs } = await stat(path)
          found.push({ path: relative(top, path).replaceAll(sep, "/"), name, size, modified: mtimeMs })
        } catch (error) {
          write("storage", "left an entry out of a workspace's files", { path, error }, "warn")
        }
      }
    }
    await walk(top, 0)
    return found.sort((a, b) => b.modified - a.modified)
  }

  async function read(folder: string, path: string) {
    const file = await resolveFile(folder, path)
    if ((await stat(file)).size > MAX_PREVIEW_BYTES) throw new Error("Preview file exceeds 50 MB")
    return { type: "text", content: await readFile(file, "base64"), encoding: "base64" } as const
  }

  return { ensure, inspect, resolveFolder, resolveFile, files, read }
}

function isWithin(path: string, folder: string) {
  const way = relative(folder, path)
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
