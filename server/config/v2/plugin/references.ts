// Registers the reference folders of the configuration.

import { dirname, isAbsolute } from "node:path"
import { Effect } from "effect"
import { withoutAbsent } from "#common/json.ts"
import type { ReferenceSource } from "#common/records/v2/reference.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { resolveSettingPath } from "#server/config/paths.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import { parseRepositoryReference } from "#server/config/v2/reference/repository.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { Location } from "#server/runtime/location.ts"

/**
 * The entries are read inside the transform, so each run of it sees the configuration as it is
 * then, and not as it was when the plugin loaded.
 */
export const configuredReferencesPlugin = {
  id: "core/config-reference",
  effect: Effect.fnUntraced(function* ({ reference }: PluginHost) {
    const config = yield* ConfigV2
    const { directory } = yield* Location
    yield* reference.transform((references) =>
      Effect.gen(function* () {
        for (const entry of yield* config.entries()) {
          if (entry.type !== "document") continue
          // Relative paths start from the folder of the document that contains them: for
          // `/work/conf/settings.json`, that is `/work/conf`. An entry without a path uses the
          // location's directory.
          const base = entry.path === undefined ? directory : dirname(entry.path)
          for (const [name, written] of Object.entries(entry.info.references ?? {})) {
            // Names that don't match are skipped without a message: `docs.v2` passes, but `-docs`
            // and `a/b` don't. If two entries use a name, the later one wins, since `add`
            // replaces.
            if (isReferenceName(name)) references.add(name, yield* toSource(written, base))
          }
        }
      })
    )
  })
}

/** Whether the user can mention the name with "@". */
const isReferenceName = (name: string) => /^[\p{L}\p{N}_][\p{L}\p{N}._-]*$/u.test(name)

type ReferenceSetting = NonNullable<ConfigInfoV2["references"]>[string]

const toSource = Effect.fnUntraced(function* (
  written: ReferenceSetting,
  base: string
): Effect.fn.Return<ReferenceSource> {
  // The short form is a single text that can mean a folder or a repository. The object form below
  // says which by its keys.
  if (typeof written === "string") {
    const path = resolveSettingPath(base, written)
    return (yield* isFolder(written, path)) ? { type: "local", path } : { type: "git", repository: written }
  }
  // `withoutAbsent` leaves out settings that aren't given, so the source has no keys with
  // undefined values.
  const { description, hidden } = written
  const details = withoutAbsent({ description, hidden })
  if ("path" in written) return { type: "local", path: resolveSettingPath(base, written.path), ...details }
  const { repository, branch } = written
  return { type: "git", repository, ...withoutAbsent({ branch }), ...details }
})

/** Whether a text like "data/notes" is a local folder. If none exists, it may be a repository on GitHub. */
function isFolder(written: string, path: string) {
  // The order matters. A text that starts with `.` or `~`, or is absolute, counts as a folder even
  // if none exists, and one with `://` never does. Only a text that also parses as a repository
  // needs a look at the disk.
  if (/^[.~]/.test(written) || isAbsolute(written)) return Effect.succeed(true)
  if (written.includes("://")) return Effect.succeed(false)
  return parseRepositoryReference(written) === undefined
    ? Effect.succeed(true)
    : Effect.promise(() => isDirectory(path))
}
