// Finds files that a command has changed through a link out of the folder. Snapshots contain the link, not its target.

import { stat } from "node:fs/promises"
import { dirname } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { clockStepMs } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { absolutePath } from "#server/tool/external-directory.ts"

interface ShellCall {
  readonly input: JsonRecord
  readonly start: number
  readonly end: number
}

/** Returns only files that the commands name, as they name them. */
export const changedThroughLinks = (directory: string, calls: readonly ShellCall[]) =>
  Effect.promise(async () => {
    const root = await resolveLinks(directory)
    const found = calls.flatMap(({ input, start, end }) => {
      const folder = absolutePath(directory, String(input["workdir"] ?? ""))
      return pathsIn(String(input["command"])).map(async (name) => {
        const path = absolutePath(folder, name)
        if (!contains(directory, path) || contains(root, await resolveLinks(path))) return []
        const changedAt = (await changeTimeOf(path)) ?? (await changeTimeOf(dirname(path))) ?? 0
        return changedAt > start - clockStepMs && changedAt < end + clockStepMs ? [path] : []
      })
    })
    return (await Promise.all(found)).flat()
  })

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
