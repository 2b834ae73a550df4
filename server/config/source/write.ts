// Changes a configuration file and preserves the rest of its text.

import { isUtf8 } from "node:buffer"
import { dirname } from "node:path"
import { Effect } from "effect"
import { type ConfigError, ConfigInvalidError } from "#server/config/error.ts"
import { loadText, readConfigFile, type Source } from "#server/config/source/source.ts"
import { findRepeatedMember } from "#server/config/text/jsonc.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"

interface FileChange {
  readonly before: Source
  readonly source: Source
  readonly changed: boolean
}

type Change = (text: string, before: Source) => string

/** A missing file counts as "{}". The lock prevents conflicts between several servers. */
export const changeFile = (path: string, change: Change) =>
  Effect.catchTag(Flock.withLock(path, write(path, change)), "FlockError", Effect.die)

const write: (path: string, change: Change) => Effect.Effect<FileChange, ConfigError, FSUtil> = Effect.fnUntraced(
  function* (path, change) {
    const fs = yield* FSUtil
    const text = (yield* readConfigFile(path)) ?? "{}"
    const place = { path, directory: dirname(path) }
    // The encoding of other texts is only a guess, and a wrong guess would damage the comments.
    if (!(yield* Effect.orElseSucceed(Effect.map(fs.readFile(path), isUtf8), () => true))) {
      return yield* Effect.fail(new ConfigInvalidError({ path, message: "The file is no UTF-8 text" }))
    }
    // This fails for an invalid file, so that it isn't changed.
    const before = yield* loadText(text, place)
    const changedText = change(text, before)
    const source = yield* loadText(changedText, place)
    if (changedText === text) return { before, source, changed: false }
    const repeatedMember = findRepeatedMember(text)
    if (repeatedMember !== undefined) {
      const issues = [{ ...repeatedMember, message: "It stands there twice, and only the last one counts" }]
      return yield* Effect.fail(new ConfigInvalidError({ path, issues }))
    }
    // The user may have saved the file in an editor meanwhile.
    if (((yield* readConfigFile(path)) ?? "{}") !== text) return yield* write(path, change)
    // The user's settings may contain keys, so only the user can read them. A project may be shared.
    yield* Effect.orDie(fs.writeWithDirs(path, changedText, place.directory === Path.config ? { mode: 0o600 } : {}))
    return { before, source, changed: true }
  }
)
