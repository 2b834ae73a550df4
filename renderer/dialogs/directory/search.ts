// Finds directories of a server to suggest for typed text.

import {
  cleanPickerInput,
  joinPickerPath,
  normalizePickerDrive,
  pickerParent,
  pickerRoot,
  trimPickerPath
} from "#renderer/dialogs/directory/path.ts"
import { bestMatches } from "#renderer/kit/list/matches.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"

/**
 * `perSegment` caps the matches in one directory for a middle part of the path, and `candidates`
 * the directories carried on to the next part. Twelve candidates can give 48 matches, of which 12
 * are kept, so a deep path can't multiply the requests.
 */
const LIMIT = { suggestions: 50, perSegment: 4, candidates: 12, children: 30 }

interface DirectorySearchSource {
  sdk: { api: Pick<ServerApi, "file"> }
  home: () => string
  /** The directory that relative paths start from. */
  base: () => string | undefined
}

/** Lists each directory once. A search that a newer one has superseded returns nothing and sends no more requests. */
export function createDirectorySearch({ sdk, home, base }: DirectorySearchSource) {
  // Holds promises instead of names, so searches that overlap wait for the same request.
  const listings = new Map<string, ReturnType<typeof list>>()
  let latestSearch = 0

  async function search(typed: string) {
    // Taken before the first await, so a later call makes this search outdated at once, whatever
    // it is waiting for.
    const thisSearch = ++latestSearch
    const isSuperseded = () => thisSearch !== latestSearch
    const text = normalizePickerDrive(cleanPickerInput(typed))
    const scope = scopeOf(text, home(), base())
    if (!scope) return []
    const found = /^~|\//.test(text) ? await followPath(text, scope, isSuperseded) : await findWord(scope, isSuperseded)
    return isSuperseded() ? [] : found
  }

  // Asks the server's file search first. If that fails or finds nothing, the names directly below
  // the directory are matched instead. An empty query then lists them without a limit.
  async function findWord({ directory, query }: Scope, isSuperseded: () => boolean) {
    const input = { location: { directory }, query, type: "directory", limit: LIMIT.suggestions } as const
    const { data } = await sdk.api.file.find(input).catch(noEntries)
    if (isSuperseded()) return []
    if (data.length > 0) return firstUnique(data.map((entry) => joinPickerPath(directory, entry.path)))
    return matchSubdirectories(directory, query, query ? LIMIT.suggestions : Infinity)
  }

  // Walks the path part by part, keeping several candidates, since a part may be incomplete:
  // "/h/m" can lead to "/home/me". The last part is matched more widely, as it may still be being
  // typed. It is empty if the text ends with a slash, and then all contents are suggested.
  async function followPath(text: string, { directory, query }: Scope, isSuperseded: () => boolean) {
    const head = query.split("/")
    const tail = head.pop() ?? ""
    let candidates = [directory]
    for (const segment of head.filter((segment) => segment !== "" && segment !== ".")) {
      const next =
        segment === ".." ? candidates.map(pickerParent) : await matchInAll(candidates, segment, LIMIT.perSegment)
      // Several candidates can share a parent after "..", so duplicates are removed before the
      // next listing.
      candidates = firstUnique(next, LIMIT.candidates)
      if (candidates.length === 0 || isSuperseded()) return []
    }

    const matches = await matchInAll(candidates, tail, LIMIT.suggestions)
    const homeMatch = text.startsWith("~") ? [directory] : []
    if (!tail) return firstUnique([...homeMatch, ...matches])
    // A complete name suggests that the user wants to go on, so the contents of that directory
    // follow the matches.
    const exact = matches.find((path) => getFilename(path).toLowerCase() === tail.toLowerCase())
    if (!exact || isSuperseded()) return firstUnique(matches)
    return firstUnique([...homeMatch, ...matches, ...(await matchSubdirectories(exact, "", LIMIT.children))])
  }

  // The listings run in parallel, but the results keep the order of the directories.
  const matchInAll = async (directories: string[], query: string, limit: number) =>
    (await Promise.all(directories.map((directory) => matchSubdirectories(directory, query, limit)))).flat()

  async function matchSubdirectories(directory: string, query: string, limit: number) {
    const names = await subdirectories(directory)
    const best = query ? bestMatches(names, query, [String]) : names
    return best.slice(0, limit).map((name) => joinPickerPath(directory, name))
  }

  // Nothing is awaited between the lookup and the store, so two callers can't both start a
  // listing.
  function subdirectories(directory: string) {
    const listing = listings.get(directory) ?? list(directory)
    listings.set(directory, listing)
    return listing
  }

  async function list(directory: string) {
    const { data } = await sdk.api.file.list({ location: { directory } }).catch(noEntries)
    return data.filter((entry) => entry.type === "directory").map((entry) => getFilename(entry.path))
  }

  return search
}

interface Scope {
  directory: string
  query: string
}

/**
 * An absolute path needs no base, so it is handled first. "~/proj" gives the home directory and
 * "proj"; for "~" alone the cut leaves an empty query.
 */
function scopeOf(text: string, home: string, base: string | undefined): Scope | undefined {
  const root = pickerRoot(text)
  if (root) return { directory: root, query: text.slice(root.length) }
  if (!base) return undefined
  if (/^~(\/|$)/.test(text)) return { directory: trimPickerPath(home || base), query: text.slice(2) }
  return { directory: trimPickerPath(base), query: text }
}

/**
 * A set keeps the order of insertion, so the best matches stay in front. Duplicates go before the
 * cut and don't use up the limit.
 */
const firstUnique = (paths: string[], limit = LIMIT.suggestions) => [...new Set(paths)].slice(0, limit)

/** Half-typed paths often name directories that don't exist or can't be read. */
function noEntries(error: unknown) {
  console.debug("A directory could not be searched", error)
  return { data: [] }
}
