// Finds out whether a repository refers to another computer before git is started: git would contact it to read any of
// these files, and Windows would send it the user's login.

import { existsSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { join, resolve } from "node:path"
import { hostOf } from "#server/runtime/file/path.ts"

/** Returns a path on a computer that the repository itself isn't on. */
export async function pathOnOtherHost(root: string) {
  const isOther = (path: string) => ![undefined, hostOf(root)].includes(hostOf(path))
  const linesOf = async (path: string) =>
    (await readFile(path, "utf8").catch(() => "")).replaceAll(/\\\r?\n/g, "").split(/\r?\n/)

  // In submodules and linked working trees, ".git" is a file.
  const [, link] = /^gitdir: (.*)/.exec((await linesOf(join(root, ".git")))[0]!) ?? []
  const folders = [existsSync(join(root, ".git")) ? resolve(root, link ?? ".git") : root]
  for (const folder of folders) {
    if (isOther(folder)) return folder
    const [common = ""] = await linesOf(join(folder, "commondir"))
    if (common !== "" && folders.length < 4) folders.push(resolve(folder, common))
    const lenders = await linesOf(join(folder, "objects", "info", "alternates"))
    const settings = [...(await linesOf(join(folder, "config"))), ...(await linesOf(join(folder, "config.worktree")))]
    const found = [...lenders, ...settings.flatMap(pathIn)].find(isOther)
    if (found !== undefined) return found
  }
  return undefined
}

/** The value of a setting, unless it is the address of a remote, which only some commands contact. */
function pathIn(line: string) {
  const [, name = "", value = ""] = /([\w-]+)\s*=\s*(.*)/.exec(line) ?? []
  return address.test(name) ? [] : value.replaceAll('"', "").replaceAll("\\\\", "\\")
}

const address = /^((push)?(url|insteadof|remote)|pushdefault)$/i
