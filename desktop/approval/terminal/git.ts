// Checks git commands in folders that may come from a stranger. Even "git status" can start programs there: filters,
// file system monitors, hooks, and those in the settings of submodules.

import { execFile } from "node:child_process"
import { readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, dirname, join, resolve } from "node:path"
import { promisify } from "node:util"
import { lfsFilterSetting, onlyNamedRepositories, programSettings } from "#common/git/git-programs.ts"
import { isGitPlaceholder } from "#common/node/apple-git.ts"
import { isApprovalProtectedPath } from "#common/safety/protected-file.ts"
import type { GitCommand } from "#desktop/approval/terminal/command.ts"

const run = promisify(execFile)

const TIMEOUT_MS = 2000
const MAX_INDEX_BYTES = 16 * 1024 * 1024
const MAX_LISTING_BYTES = 32_000
const MAX_SETTINGS_BYTES = 256 * 1024

const LISTING_OPTIONS =
  "--name-only -z --no-renames --no-relative --pretty=format: --no-color --no-ext-diff --no-textconv".split(" ")

/**
 * Returns the files whose contents the command prints. Returns undefined if it could start a program or print protected
 * files.
 */
export async function gitListing(folder: string, { action, selection, paths, printsContents }: GitCommand) {
  if (process.env["GIT_EXTERNAL_DIFF"] || process.env["GIT_DIFF_OPTS"]) return undefined
  if (isGitPlaceholder(process.env["PATH"])) return undefined
  const git = (args: readonly string[], maxBuffer: number) =>
    run("git", ["--no-pager", "-c", onlyNamedRepositories, "-C", folder, ...args], {
      timeout: TIMEOUT_MS,
      maxBuffer,
      windowsHide: true,
      // Without this, a read could write the index, which runs a hook.
      env: { ...process.env, GIT_OPTIONAL_LOCKS: "0" }
    }).then(({ stdout }) => stdout)

  try {
    const settings = await git(["config", "--list", "--show-scope", "-z"], MAX_SETTINGS_BYTES)
    if (!startsNoPrograms(settings)) return undefined
    const queries =
      "--show-toplevel --absolute-git-dir --git-common-dir --git-path hooks/post-index-change --show-prefix"
    const answers = (await git(["rev-parse", ...queries.split(" ")], MAX_SETTINGS_BYTES)).split("\n")
    const [top, own, common, hook, prefix, ...rest] = answers as [string, string, string, string, string, ...string[]]
    // The name of a folder can contain a line feed, and what follows would be taken for the next answer.
    if (rest.length !== 1) return undefined
    if (!(await isOwnHistory(top, own, resolve(folder, common)))) return undefined
    const hookFile = resolve(folder, hook)
    for (const file of [hookFile, `${hookFile}.exe`]) if (await stat(file).catch(() => undefined)) return undefined
    if (/^160000 /m.test(await git(["ls-files", "--stage", ":/"], MAX_INDEX_BYTES))) return undefined
    if (!printsContents) return ""

    // Accepts only commits: a file that is named by its hash has no path to check.
    if (action === "show")
      for (const revision of selection.length > 0 ? selection : ["HEAD"])
        await git(["rev-parse", "--verify", "--quiet", `${revision}^{commit}`], MAX_SETTINGS_BYTES)
    const listed = await git([action, ...LISTING_OPTIONS, ...selection, "--", ...paths], MAX_LISTING_BYTES)
    const names = [...new Set(listed.split("\0"))].filter(Boolean)
    const mayBeShown = (name: string) => name.startsWith(prefix) && !isApprovalProtectedPath(name)
    if (!names.every(mayBeShown)) return undefined
    const attributes =
      names.length > 0 ? await git(["-C", top, "check-attr", "-z", "diff", "--", ...names], MAX_SETTINGS_BYTES) : ""
    return CONVERTED.test(attributes) ? undefined : names.join("\n")
  } catch {
    return undefined
  }
}

/** Returns false if ".git" points to the history of another project, completely or for single objects. */
async function isOwnHistory(top: string, gitDir: string, commonDir: string) {
  const place = join(await realpath(top), ".git")
  const repository = await realpath(commonDir)
  if (repository !== place) {
    // For a linked working tree, checks that the repository also refers to it. A stranger can't write there.
    const entry = await realpath(gitDir)
    if (dirname(entry) !== join(repository, "worktrees")) return false
    if (resolve(entry, (await readFile(join(entry, "gitdir"), "utf8")).trim()) !== place) return false
  }
  const entries = await readdir(repository, { recursive: true, withFileTypes: true })
  const isBorrowed = (name: string, parent: string) => name === "alternates" && basename(parent) === "info"
  return !entries.some((entry) => entry.isSymbolicLink() || isBorrowed(entry.name, entry.parentPath))
}

/** Settings of a repository that certainly start no program and don't point elsewhere. */
const HARMLESS_SETTING =
  /^(user\.(name|email)|core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|safecrlf|quotepath|longpaths)|remote\..*\.(url|pushurl|fetch)|branch\..*|init\..*|pull\..*|push\..*|color\..*|lfs\.repositoryformatversion)$/

/**
 * The user's own settings are trusted, except those that start programs for these commands or point to another place.
 */
const REDIRECTING_SETTING = /^(core\.worktree|extensions\.partialclone|remote\..*\.promisor)$/
const isProgramSetting = (setting: string) =>
  programSettings.some(({ name, isForReading }) => isForReading && name.test(setting))

/**
 * A setting that comes with Git for Windows. It converts Word files and PDFs to text when they are compared. For Word
 * files, it runs the file "docx2txt.config" of the current folder.
 */
const CONVERTER = /^diff\.astextplain\.textconv\nastextplain$/
/** Matches the output of "git check-attr -z diff" if a file would be converted. */
const CONVERTED = /\0diff\0astextplain\0/

/**
 * Matches a scope, and a name with its value. Git ends each of them with a NUL. Without "y", searching a long text that
 * lacks one could take a minute.
 */
const SCOPED_SETTING = /([^\0]*)\0([^\0]*)(?:\0|$)/gy

/** Reads the output of "git config --list --show-scope -z". */
export const startsNoPrograms = (settings: string) =>
  Array.from(settings.matchAll(SCOPED_SETTING)).every(([, scope = "", setting = ""]) => {
    const [name = ""] = setting.split("\n")
    const isOwn = scope === "system" || scope === "global" || scope === "command"
    if (lfsFilterSetting.test(setting) || (isOwn && CONVERTER.test(setting))) return true
    return isOwn ? !REDIRECTING_SETTING.test(name) && !isProgramSetting(name) : HARMLESS_SETTING.test(name)
  })
