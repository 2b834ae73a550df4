// Creates folders for conversations without a project, and gives pages limited access to a conversation's files.

import { mkdir, readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, isAbsolute, join, resolve } from "node:path"
import { listNewestFiles, readOrSkip } from "#common/node/newest-files.ts"
import { isInside } from "#desktop/shell/files/path.ts"
import { write } from "#desktop/shell/log/log.ts"
import { ACCOUNTS_FOLDER, WORKSPACES_FOLDER } from "#desktop/shell/storage/account/layout.ts"

const MAX_PREVIEW_BYTES = 50 * 1024 * 1024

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
    const entries = await readOrSkip(workspaces, readdir(workspaces, { withFileTypes: true }), logUnreadable)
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

  const files = async (folder: string) =>
    listNewestFiles(await resolveFolder(folder), {
      isPermitted: await createAccessCheck(),
      onUnreadable: logUnreadable
    })

  async function read(folder: string, path: string) {
    const file = await resolveFile(folder, path)
    if ((await stat(file)).size > MAX_PREVIEW_BYTES) throw new Error("Preview file exceeds 50 MB")
    return { type: "text", content: await readFile(file, "base64"), encoding: "base64" } as const
  }

  return { ensure, list, inspect, resolveFolder, resolveFile, files, read }
}

const logUnreadable = (path: string, error: unknown) =>
  write("storage", "left an entry out of a workspace's files", { path, error }, "warn")
