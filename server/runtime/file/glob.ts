// Finds files by pattern in small folders, such as those for settings. Project files are searched with ripgrep instead.

import { readdir, realpath, stat } from "node:fs/promises"
import { join, resolve } from "node:path"
import { Glob as Pattern } from "effect"

export interface GlobOptions {
  readonly cwd?: string
  readonly absolute?: boolean
  /** Lets wildcards match names that begin with a dot. */
  readonly dot?: boolean
  /** Follows links to folders. */
  readonly symlink?: boolean
  /** "all" includes folders. */
  readonly include?: "file" | "all"
}

/** A link can lead to a whole disk. */
const maxLinkedFolders = 200

/** Returns the matching paths below `cwd`, sorted. Ignores folders that can't be read. */
async function scan(pattern: string, options: GlobOptions = {}): Promise<readonly string[]> {
  const { cwd = process.cwd(), absolute = false, dot = false, symlink = false, include = "file" } = options
  const wholePattern = Pattern.make(pattern, { dot })
  const mayHoldMatches = folderTest(pattern, dot)
  const found: string[] = []
  let linkedFolders = 0

  /** `parents` contains the real paths of the parent folders, to stop at links that lead back to one of them. */
  const visit = async (folder: string, parents: readonly string[], isLinked = false) => {
    if (isLinked && ++linkedFolders > maxLinkedFolders) return
    const entries = await readdir(join(cwd, folder), { withFileTypes: true }).catch(() => [])
    if (entries.length === 0) return
    const realFolder = symlink ? await realpath(join(cwd, folder)).catch(() => undefined) : folder
    if (realFolder === undefined || parents.includes(realFolder)) return
    await Promise.all(
      entries.map(async (entry) => {
        const path = folder + entry.name
        const target = entry.isSymbolicLink() ? await stat(join(cwd, path)).catch(() => undefined) : entry
        if (target === undefined) return
        if ((include === "all" || !target.isDirectory()) && Pattern.match(wholePattern, path)) found.push(path)
        const canEnter = symlink ? target.isDirectory() : entry.isDirectory()
        if (canEnter && mayHoldMatches(path)) {
          await visit(`${path}/`, [...parents, realFolder], isLinked || entry.isSymbolicLink())
        }
      })
    )
  }
  await visit("", [])
  return found.toSorted().map((path) => (absolute ? resolve(cwd, path) : path))
}

/** Here, wildcards always match names that begin with a dot. */
const match = (pattern: string, path: string) => Pattern.match(Pattern.make(pattern, { dot: true }), path)

export const Glob = { scan, match }

/** Returns a test for folders that can contain matches, so that "agent/*.md" doesn't walk through "node_modules". */
function folderTest(pattern: string, dot: boolean) {
  // A pattern with a slash inside braces can't be split into segments.
  if (/\{[^}]*\//.test(pattern)) return () => true
  const segments = pattern.split("/")
  const globstarAt = segments.indexOf("**")
  const segmentPatterns = segments
    .slice(0, globstarAt < 0 ? -1 : globstarAt)
    .map((segment) => Pattern.make(segment, { dot }))
  return (folder: string) =>
    folder
      .split("/")
      .every((name, depth) => (segmentPatterns[depth] ? Pattern.match(segmentPatterns[depth], name) : globstarAt >= 0))
}
