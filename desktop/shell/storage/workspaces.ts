// Creates folders for conversations without a project, and gives pages limited access to a conversation's files.

import { mkdir, readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path"
import { MAX_WORKSPACE_FILES, type WorkspaceFile } from "#common/bridge/quorvel.ts"
import { isInside } from "#desktop/shell/files/path.ts"
import { write } from "#desktop/shell/log/log.ts"
import { ACCOUNTS_FOLDER, WORKSPACES_FOLDER } from "#desktop/shell/storage/account/layout.ts"

const MAX_DEPTH = 5
/**
 * At most this many files are read, and the newest of them are listed, so that the agent's latest files are included.
 */
const MAX_WALKED_FILES = 10_000
const MAX_PREVIEW_BYTES = 50 * 1024 * 1024
const SKIPPED_FOLDERS = new Set(["node_modules", "__pycache__", "venv"])

/** `root` is the folder of an account, or the user data folder if there are no accounts. */
export function createManagedWorkspaces(root: string) {
  const workspaces = join(root, WORKSPACES_FOLDER)

  /** Returns a check for real paths. It refuses everything in the folders of other accounts. */
  async function createAccessCheck() {
    if (basename(dirname(root)) !== ACCOUNTS_FOLDER) return () => true
    const accounts = await realpath(dirname(root))
    return (target: string) => !isInside(accounts, target) || isInside(join(accounts, basename(root)), target)
  }

  async function ensure(id: string) {
    if (!/^[\w-]{1,128}$/.test(id)) throw new Error("Invalid workspace identifier")
    const folder = join(workspaces, id)
    await mkdir(folder, { recursive: true })
    if (!isInside(await realpath(workspaces), await realpath(folder))) throw new Error("Invalid workspace directory")
    return folder
  }

  /** Returns the folders that were created for conversations. */
  async function list() {
    const entries = await ignoreMissing(workspaces, readdir(workspaces, { withFileTypes: true }))
    return (entries ?? []).filter((entry) => entry.isDirectory()).map(({ name }) => join(workspaces, name))
  }

  async function inspect(folder: string) {
    if (!isAbsolute(folder)) return { managed: false }
    const [real, realRoot] = await Promise.allSettled([realpath(folder), realpath(workspaces)])
    if (real.status === "rejected" || realRoot.status === "rejected") return { managed: false }
    // The agent server uses the real path of a conversation's folder, which differs if the home folder is a link.
    const isNamedInside = [workspaces, realRoot.value].some((root) => isInside(root, resolve(folder)))
    return { managed: isNamedInside && isInside(realRoot.value, real.value) }
  }

  async function resolveFolder(folder: string) {
    if (!isAbsolute(folder)) throw new Error("Invalid workspace directory")
    const real = await realpath(folder)
    if (!(await createAccessCheck())(real)) throw new Error("Workspace belongs to another account")
    if (!(await stat(real)).isDirectory()) throw new Error("Not a directory")
    return real
  }

  async function resolveFile(folder: string, path: string) {
    if (!isAbsolute(folder) || !path || isAbsolute(path)) throw new Error("Invalid file path")
    const realFolder = await realpath(folder)
    const file = await realpath(resolve(realFolder, path))
    if (!isInside(realFolder, file) || !(await createAccessCheck())(file)) throw new Error("File is outside workspace")
    if (!(await stat(file)).isFile()) throw new Error("Not a file")
    return file
  }

  async function files(folder: string) {
    const top = await resolveFolder(folder)
    const isPermitted = await createAccessCheck()
    const found: WorkspaceFile[] = []
    const folders = [{ directory: top, depth: 0 }]
    // Breadth first, so that files missing from the list of a huge folder are deep ones. Links count neither as files
    // nor as folders, so every path here is a real path.
    for (const { directory, depth } of folders) {
      const entries = await ignoreMissing(directory, readdir(directory, { withFileTypes: true }))
      if (!entries && depth === 0) throw new Error("Not a directory")
      const shown = (entries ?? []).filter(
        ({ name }) => !name.startsWith(".") && !SKIPPED_FOLDERS.has(name) && isPermitted(join(directory, name))
      )
      const files = shown.filter((entry) => entry.isFile()).slice(0, MAX_WALKED_FILES - found.length)
      const described = await Promise.all(files.map(({ name }) => describe(top, join(directory, name))))
      found.push(...described.filter((file) => file !== undefined))
      if (found.length === MAX_WALKED_FILES) break
      if (depth === MAX_DEPTH) continue
      for (const entry of shown)
        if (entry.isDirectory()) folders.push({ directory: join(directory, entry.name), depth: depth + 1 })
    }
    return found.sort((a, b) => b.modified - a.modified).slice(0, MAX_WORKSPACE_FILES)
  }

  async function describe(top: string, path: string): Promise<WorkspaceFile | undefined> {
    const status = await ignoreMissing(path, stat(path))
    return (
      status && {
        path: relative(top, path).replaceAll(sep, "/"),
        name: basename(path),
        size: status.size,
        modified: status.mtimeMs
      }
    )
  }

  async function read(folder: string, path: string) {
    const file = await resolveFile(folder, path)
    if ((await stat(file)).size > MAX_PREVIEW_BYTES) throw new Error("Preview file exceeds 50 MB")
    return { type: "text", content: await readFile(file, "base64"), encoding: "base64" } as const
  }

  return { ensure, list, inspect, resolveFolder, resolveFile, files, read }
}

/** Returns undefined for a file that has been deleted meanwhile, for example by a compile. */
async function ignoreMissing<Value>(path: string, reading: Promise<Value>) {
  try {
    return await reading
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "ENOENT"))
      write("storage", "left an entry out of a workspace's files", { path, error }, "warn")
    return undefined
  }
}
