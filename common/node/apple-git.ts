// A Mac without Apple's developer tools has a program in their place that only opens an offer to install them.

import { existsSync } from "node:fs"
import { posix } from "node:path"

const PLACEHOLDER = "/usr/bin/git"
/** The second one links to the tools that the user has selected. */
const DEVELOPER_TOOLS = ["/Library/Developer/CommandLineTools", "/var/db/xcode_select_link", "/Applications/Xcode.app"]

/** Returns whether "git" would open the offer. Doesn't start any program, as that would open it too. */
export function isGitPlaceholder(searchPath = "", exists: (path: string) => boolean = existsSync) {
  if (process.platform !== "darwin") return false
  const git = searchPath.split(":").map((folder) => posix.join(folder, "git"))
  return git.find(exists) === PLACEHOLDER && !DEVELOPER_TOOLS.some(exists)
}
