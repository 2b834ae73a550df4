// Finds files that commands have changed through a link out of the folder. Snapshots contain the link, not its target.

import { readdir, stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { clockStepMs } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { absolutePath } from "#server/tool/external-directory.ts"

interface Period {
  readonly start: number
  readonly end: number
}

interface ShellCall extends Period {
  readonly input: JsonRecord
}

/** A link may lead to a whole disk. The files that a command names are found anyway. */
const maxSearchMs = 500

/**
 * `programs` are the times in which programs went on after their commands. Returns the paths in the open folder. A folder
 * stands for a file that is gone from it.
 */
export const changedThroughLinks = (directory: string, calls: readonly ShellCall[], programs: readonly Period[] = []) =>
  Effect.promise(async () => {
    if (calls.length === 0) return []
    const root = await resolveLinks(directory)
    const named = calls.flatMap(({ input, ...period }) => {
      const folder = absolutePath(directory, String(input["workdir"] ?? ""))
      return pathsIn(String(input["command"])).map(async (name) => {
        const path = absolutePath(folder, name)
        if (!contains(directory, path) || contains(root, await resolveLinks(path))) return []
        const changedAt = (await changeTimeOf(path)) ?? (await changeTimeOf(dirname(path))) ?? 0
        return isDuring(changedAt, [period]) ? [path] : []
      })
    })
    const deadline = performance.now() + maxSearchMs
    const links = await linksOutOf(directory, root, deadline)
    const found = await changedBelow(links, [...calls, ...programs], deadline)
    return withoutRepetitions([...(await Promise.all(named)).flat(), ...found])
  })

/** Several links may lead to a file. A folder has changed too if a file was added to it. */
async function withoutRepetitions(paths: readonly string[]) {
  const found = await Promise.all(paths.map(async (path) => ({ path, place: await resolveLinks(path) })))
  const parents = new Set<string>()
  const addParents = (path: string) => {
    const parent = dirname(path)
    if (parent === path || parents.has(parent)) return
    parents.add(parent)
    addParents(parent)
  }
  for (const { place } of found) addParents(place)
  return Array.from(Map.groupBy(found, ({ place }) => place))
    .filter(([place]) => !parents.has(place))
    .map(([, [first]]) => first!.path)
}

const isDuring = (time: number, periods: readonly Period[]) =>
  periods.some(({ start, end }) => time > start - clockStepMs && time < end + clockStepMs)

/** Returns the words of a command. Of a pattern such as "notes/*.md", only the folder. */
const pathsIn = (command: string) => [
  ...new Set(command.split(/[\s"'`;|&<>()=]+/).map((word) => word.replace(/[^/\\]*[*?[{].*$/s, "")))
]

/** A deleted file changes the time of its folder. */
const changeTimeOf = (path: string) =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => undefined
  )

async function linksOutOf(directory: string, root: string, deadline: number) {
  const links: string[] = []
  const folders = [directory]
  for (const folder of folders) {
    if (performance.now() > deadline) break
    for (const entry of await entriesOf(folder)) {
      const path = join(folder, entry.name)
      if (entry.isDirectory() && !unsearched.has(entry.name)) folders.push(path)
      if (entry.isSymbolicLink() && !contains(root, await resolveLinks(path))) links.push(path)
    }
  }
  return links
}

/** Their links belong to programs. */
const unsearched = new Set([".git", "node_modules", ".venv", "venv"])

async function changedBelow(links: readonly string[], periods: readonly Period[], deadline: number) {
  const changed: string[] = []
  const paths = [...links]
  for (const path of paths) {
    if (performance.now() > deadline) break
    const found = await stat(path).catch(() => undefined)
    const hasChanged = found !== undefined && isDuring(found.mtimeMs, periods)
    if (hasChanged) changed.push(path)
    // Links in there may lead back.
    if (found?.isDirectory()) {
      for (const entry of await entriesOf(path)) if (!entry.isSymbolicLink()) paths.push(join(path, entry.name))
    }
  }
  return changed
}

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => [])
