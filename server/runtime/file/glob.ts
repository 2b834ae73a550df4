// File names by pattern, for the server's own small folders. A project's files are searched with ripgrep.

import { readdir, realpath, stat } from "node:fs/promises"
import { join, resolve } from "node:path"
import { Glob as Pattern } from "effect"

export interface GlobOptions {
  readonly cwd?: string
  readonly absolute?: boolean
  /** Wildcards also match names that begin with a dot. */
  readonly dot?: boolean
  /** Links to folders are followed. */
  readonly symlink?: boolean
  /** With "all", folders are answered too. */
  readonly include?: "file" | "all"
}

/** The matching paths below `cwd`, sorted. A folder that can't be read counts as empty. */
async function scan(pattern: string, options: GlobOptions = {}): Promise<readonly string[]> {
  const { cwd = process.cwd(), absolute = false, dot = false, symlink = false, include = "file" } = options
  const whole = Pattern.make(pattern, { dot })
  const mayHoldMatches = folderTest(pattern, dot)
  const found: string[] = []

  /** `above` holds the real paths on the way here: a link may lead back to one of them. */
  const visit = async (folder: string, above: readonly string[]) => {
    const entries = await readdir(join(cwd, folder), { withFileTypes: true }).catch(() => [])
    if (entries.length === 0) return
    const real = symlink ? await realpath(join(cwd, folder)) : folder
    if (above.includes(real)) return
    await Promise.all(
      entries.map(async (entry) => {
        const path = folder + entry.name
        const target = entry.isSymbolicLink() ? await stat(join(cwd, path)).catch(() => undefined) : entry
        if (target === undefined) return
        if ((include === "all" || !target.isDirectory()) && Pattern.match(whole, path)) found.push(path)
        const isOpen = symlink ? target.isDirectory() : entry.isDirectory()
        if (isOpen && mayHoldMatches(path)) await visit(`${path}/`, [...above, real])
      })
    )
  }
  await visit("", [])
  return found.toSorted().map((path) => (absolute ? resolve(cwd, path) : path))
}

/** Wildcards match names that begin with a dot too. */
const match = (pattern: string, path: string) => Pattern.match(Pattern.make(pattern, { dot: true }), path)

export const Glob = { scan, match }

/** Keeps "agent/*.md" from walking the "node_modules" beside it. */
function folderTest(pattern: string, dot: boolean) {
  // Braces with a slash in them don't split into segments.
  if (/\{[^}]*\//.test(pattern)) return () => true
  const segments = pattern.split("/")
  const deep = segments.indexOf("**")
  const steps = segments.slice(0, deep < 0 ? -1 : deep).map((segment) => Pattern.make(segment, { dot }))
  return (folder: string) =>
    folder.split("/").every((name, depth) => (steps[depth] ? Pattern.match(steps[depth], name) : deep >= 0))
}
