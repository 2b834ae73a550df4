import { execFile } from "node:child_process"
import { access, constants } from "node:fs/promises"
import { delimiter, isAbsolute, join, resolve, sep } from "node:path"
import { promisify } from "node:util"
import { isApprovalProtectedPath } from "#common/safety/protected-file.ts"
import type { TerminalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { verifyPaths } from "#desktop/approval/evidence/file.ts"
import { approvalTerminal } from "#desktop/approval/terminal/command.ts"
import { gitListing } from "#desktop/approval/terminal/git.ts"

const SEARCH_TIMEOUT_MS = 2000
const MAX_SEARCH_BYTES = 4 * 1024 * 1024

/** Returns undefined unless the command only reads, and only unprotected files in the session's folder. */
export async function terminalEvidence(
  directory: string,
  command: string,
  workdir = ""
): Promise<TerminalEvidence | undefined> {
  const read = approvalTerminal(command)
  if (!read) return undefined
  const { argv, paths, git, searches } = read
  const folder = resolve(directory, workdir)
  // Joined without normalizing, because "link/.." is the folder that contains the link's target.
  const places = [folder, ...paths.map((path) => (isAbsolute(path) ? path : folder + sep + path))]
  if (argv.some(isProtectedArgument) || !(await verifyPaths(directory, places, "read"))) return undefined
  if (await isFoundInWorkingFolder(argv[0]!, folder)) return undefined

  if (searches && !(await findsNothingProtected(places.slice(1)))) return undefined
  if (!git) return { argv, verified: true, configuration: "bounded-read-only" }
  const listing = await gitListing(folder, git)
  return listing === undefined
    ? undefined
    : { argv, verified: true, configuration: `no-external-git-drivers\n${listing}` }
}

/**
 * Returns whether the shell would find the program through an empty or relative entry of PATH, which means that it may
 * come from the working folder.
 */
async function isFoundInWorkingFolder(program: string, folder: string) {
  for (const entry of (process.env["PATH"] ?? "").split(delimiter)) {
    const isExecutable = access(join(resolve(folder, entry), program), constants.X_OK).then(
      () => true,
      () => false
    )
    if (await isExecutable) return !isAbsolute(entry)
  }
  return false
}

/** The argument may have the form "revision:path". */
const isProtectedArgument = (argument: string) => isApprovalProtectedPath(argument.split(":").at(-1) || argument)

/** Returns whether none of the files that a search would read is protected. */
async function findsNothingProtected(places: readonly string[]) {
  const options = { timeout: SEARCH_TIMEOUT_MS, maxBuffer: MAX_SEARCH_BYTES, windowsHide: true }
  try {
    const { stdout } = await promisify(execFile)("rg", ["--files", "--null", "--", ...places], options)
    return !stdout.split("\0").some(isApprovalProtectedPath)
  } catch {
    return false
  }
}
