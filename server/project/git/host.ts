// Finds out, before git is started, whether a repository refers to another computer: git would contact it to read any of
// these files, and Windows would send it the user's login. Git would also wait forever for a pipe in place of a file, and
// print lines of a secret one that a link leads to.

import { existsSync } from "node:fs"
import { readFile, realpath } from "node:fs/promises"
import { basename, join, resolve } from "node:path"
import { isDevice } from "#server/project/endless-file.ts"
import { isOnOtherHost } from "#server/runtime/file/path.ts"
import { fromHome } from "#server/runtime/global.ts"

/** Returns why git must not be started in a repository, or undefined if it may. */
export async function obstacleIn(root: string) {
  const isElsewhere = (path: string) => isOnOtherHost(root, path)

  if (await isDevice(join(root, ".git"))) return notFileMessage(join(root, ".git"))
  // In submodules and linked working trees, ".git" is a file.
  const [, link] = /^gitdir: (.*)/.exec((await linesOf(join(root, ".git")))[0]!) ?? []
  const folders = [existsSync(join(root, ".git")) ? resolve(root, link ?? ".git") : root]
  for (const folder of folders) {
    if (isElsewhere(folder)) return otherHostMessage(folder)
    for (const path of gitFiles.map((name) => join(folder, name))) if (await isDevice(path)) return notFileMessage(path)
    for (const path of printedFiles.map((name) => join(folder, name)))
      if (await isOtherFile(path)) return linkMessage(path)
    const [common = ""] = await linesOf(join(folder, "commondir"))
    if (common !== "" && folders.length < 4) folders.push(resolve(folder, common))
    const alternates = await linesOf(join(folder, "objects", "info", "alternates"))
    const settings = [...(await linesOf(join(folder, "config"))), ...(await linesOf(join(folder, "config.worktree")))]
    const found = [...alternates, ...settings.flatMap(pathIn)].find(isElsewhere)
    if (found !== undefined) return otherHostMessage(found)
    const includedFiles = settings.filter((line) => /\bpath\s*=/i.test(line)).flatMap(pathIn)
    for (const path of includedFiles.map((path) => resolve(folder, fromHome(path))))
      if (await isDevice(path)) return notFileMessage(path)
  }
  return undefined
}

export const otherHostMessage = (path: string) => `refers to another computer: ${path}`

/** Those that almost every git command reads. */
const gitFiles = `HEAD commondir config config.worktree index info/attributes info/exclude objects/info/alternates
  packed-refs shallow`.split(/\s+/)

/** Git prints lines of these files, at least if it doesn't understand them. */
const printedFiles = `commondir info/attributes objects/info/alternates packed-refs shallow rebase-apply/head-name
  rebase-merge/done rebase-merge/git-rebase-todo rebase-merge/head-name`.split(/\s+/)

/** Whether the path is a link to a file of another name. Several working trees may share their files by links. */
const isOtherFile = (path: string) =>
  realpath(path).then(
    (place) => basename(place).toLowerCase() !== basename(path).toLowerCase(),
    () => false
  )

const linkMessage = (path: string) => `has a link to another file: ${path}`

const notFileMessage = (path: string) => `has a pipe or a device in place of a file: ${path}`

const linesOf = async (path: string) =>
  (await readFile(path, "utf8").catch(() => "")).replaceAll(/\\\r?\n/g, "").split(/\r?\n/)

function pathIn(line: string) {
  const [, name = "", value = ""] = /([\w-]+)\s*=\s*(.*)/.exec(line) ?? []
  return isRemoteSetting(name) ? [] : value.replaceAll('"', "").replaceAll("\\\\", "\\")
}

/** Whether a setting is the address of a remote, which only some commands contact. */
export const isRemoteSetting = (name: string) => remoteSettingPattern.test(name.slice(name.lastIndexOf(".") + 1))

const remoteSettingPattern = /^((push)?(url|insteadof|remote)|pushdefault)$/i
