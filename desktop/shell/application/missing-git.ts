// Looks for git, without which the assistant's changes can't be undone.

import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { isGitPlaceholder } from "#common/node/apple-git.ts"
import { searchPathOnlyEnvironment } from "#common/node/search-path.ts"
import { write } from "#desktop/shell/log/log.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const NOTICE_KEY = "gitNoticeShown"

/** Returns true if the user has to be told that git is missing, which happens only once. */
export async function claimGitNotice(settings: Store) {
  if (settings.get(NOTICE_KEY) === true || (await hasGit())) return false
  // Another window may have asked meanwhile.
  if (settings.get(NOTICE_KEY) === true) return false
  settings.set(NOTICE_KEY, true)
  return true
}

async function hasGit() {
  if (isGitPlaceholder(process.env["PATH"])) return false
  try {
    const env = { ...process.env, ...searchPathOnlyEnvironment }
    await promisify(execFile)("git", ["--version"], { env, windowsHide: true })
    return true
  } catch (error) {
    write("main", "git can't be run", { error }, "warn")
    return false
  }
}
