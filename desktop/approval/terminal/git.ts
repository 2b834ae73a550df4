// What a git command would do in a folder that may come from a stranger. Reading one's own changes can start programs
// there: filters, monitors, hooks, and the configurations of submodules all get a turn in "git status".

import { execFile } from "node:child_process"
import { readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, join, resolve } from "node:path"
import { promisify } from "node:util"
import { largeFileSetting, programSettings } from "#common/git-programs.ts"
import type { GitCommand } from "#desktop/approval/terminal/command.ts"
import { isApprovalProtectedPath } from "#desktop/shell/files/protected.ts"

const run = promisify(execFile)

const TIMEOUT_MS = 2000
const MAX_INDEX_BYTES = 16 * 1024 * 1024
const MAX_LISTING_BYTES = 32_000
const MAX_SETTINGS_BYTES = 256 * 1024

const LISTING =
  "--name-only -z --no-renames --no-relative --pretty=format: --no-color --no-ext-diff --no-textconv".split(" ")

/** The files whose contents the command prints. Nothing when it could start a program, or show what it must not. */
export async function gitListing(folder: string, { action, selection, paths, printsContents }: GitCommand) {
  if (process.env["GIT_EXTERNAL_DIFF"] || process.env["GIT_DIFF_OPTS"]) return undefined
  const git = (args: readonly string[], maxBuffer: number) =>
    run("git", ["--no-pager", "-C", folder, ...args], {
      timeout: TIMEOUT_MS,
      maxBuffer,
      windowsHide: true,
      // Reading must not write the index, which runs a hook.
      env: { ...process.env, GIT_OPTIONAL_LOCKS: "0" }
    }).then(({ stdout }) => stdout)

  try {
    const settings = await git(["config", "--list", "--show-scope", "-z"], MAX_SETTINGS_BYTES)
    if (!startsNothing(settings, printsContents)) return undefined
    const asked = "--show-toplevel --absolute-git-dir --git-common-dir --git-path hooks/post-index-change --show-prefix"
    const places = (await git(["rev-parse", ...asked.split(" ")], MAX_SETTINGS_BYTES)).split("\n")
    const [top, own, common, hook] = places.map((place) => resolve(folder, place)) as [string, string, string, string]
    const prefix = places[4] ?? ""
    if (!(await isOwnHistory(top, own, common))) return undefined
    if (await stat(hook).catch(() => undefined)) return undefined
    if (/^160000 /m.test(await git(["ls-files", "--stage", ":/"], MAX_INDEX_BYTES))) return undefined
    if (!printsContents) return ""

    // A file named by its content's hash has no name that could be judged.
    if (action === "show")
      for (const revision of selection.length > 0 ? selection : ["HEAD"])
        await git(["rev-parse", "--verify", "--quiet", `${revision}^{commit}`], MAX_SETTINGS_BYTES)
    const listed = await git([action, ...LISTING, ...selection, "--", ...paths], MAX_LISTING_BYTES)
    const names = [...new Set(listed.split("\0"))].filter(Boolean)
    const mayBeShown = (name: string) => name.startsWith(prefix) && !isApprovalProtectedPath(name)
    return names.every(mayBeShown) ? names.join("\n") : undefined
  } catch {
    return undefined
  }
}

/** A ".git" that came with a folder can lead into the history of another project, as a whole or for single objects. */
async function isOwnHistory(top: string, own: string, common: string) {
  const place = join(await realpath(top), ".git")
  const repository = await realpath(common)
  if (repository !== place) {
    // A linked working tree is known to its repository, where the stranger could not write.
    const entry = await realpath(own)
    if (dirname(entry) !== join(repository, "worktrees")) return false
    if (resolve(entry, (await readFile(join(entry, "gitdir"), "utf8")).trim()) !== place) return false
  }
  const entries = await readdir(repository, { recursive: true, withFileTypes: true })
  const isBorrowed = (name: string, parent: string) => name === "alternates" && basename(parent) === "info"
  return !entries.some((entry) => entry.isSymbolicLink() || isBorrowed(entry.name, entry.parentPath))
}

/** Of a repository's own settings, only these are known to start nothing and to lead nowhere else. */
const HARMLESS =
  /^(user\.(name|email)|core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|safecrlf|quotepath|longpaths)|remote\..*\.(url|pushurl|fetch)|branch\..*|init\..*|pull\..*|push\..*|color\..*|lfs\.repositoryformatversion)$/

/** The user's own settings may do what they like, but for what git would start here, and for leading elsewhere. */
const LEADING_ELSEWHERE = /^(core\.worktree|extensions\.partialclone|remote\..*\.promisor)$/
const isStarting = (setting: string) =>
  programSettings.some(({ name, isForReading }) => isForReading && name.test(setting))

/** Comes with Git for Windows, and turns documents into text wherever their contents are compared. */
const CONVERTER = /^diff\.astextplain\.textconv\nastextplain$/

/** Reads what git lists with NUL characters: by turns a scope, and a name with its value. */
export function startsNothing(settings: string, printsContents: boolean) {
  const parts = settings.split("\0")
  for (let index = 0; index + 1 < parts.length; index += 2) {
    const [scope, setting] = [parts[index]!, parts[index + 1]!]
    const name = setting.split("\n")[0]!
    const isOwn = scope === "system" || scope === "global" || scope === "command"
    if (largeFileSetting.test(setting) || (isOwn && !printsContents && CONVERTER.test(setting))) continue
    if (isOwn ? LEADING_ELSEWHERE.test(name) || isStarting(name) : !HARMLESS.test(name)) return false
  }
  return true
}
