// Formatters write in place and trust the file to be theirs. Whatever one does, the text that was there is not lost.

import { isUtf8 } from "node:buffer"
import { join } from "node:path"
import { Effect } from "effect"
import { generateID } from "#common/identifier.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"

/**
 * Tells whether the file has changed. When the formatter fails, is stopped or spoils it, the file gets its bytes back,
 * unless it holds a whole text that is newer: the user may have saved it meanwhile.
 */
export const rewrite = Effect.fnUntraced(function* <E, R>(path: string, formatter: Effect.Effect<unknown, E, R>) {
  const fs = yield* FSUtil
  const read = Effect.map(fs.readFile(path), (bytes) => Buffer.from(bytes))
  const before = yield* read
  // They read every file as UTF-8, and would write a GBK file back with each Chinese character replaced.
  if (!isText(before)) return false
  const { mode } = yield* fs.stat(path)

  const undo = Effect.gen(function* () {
    const present = yield* Effect.orElseSucceed(read, () => undefined)
    if (present !== undefined && !isSpoilt(before, present) && keepsEnding(before, present)) return
    yield* fs.writeWithDirs(path, before, { mode: mode & 0o7777 })
    if (present?.length) yield* keepCopy(path, present)
  }).pipe(Effect.orDie, Effect.uninterruptible)

  const after = yield* Effect.andThen(formatter, read).pipe(Effect.onError(() => undo))
  if (!isSpoilt(before, after)) return !after.equals(before)
  yield* undo
  yield* Effect.logWarning("the formatter's result was damaged and has been dropped", { path })
  return false
})

/** Nothing tells for certain who has written what is being replaced. */
const keepCopy = Effect.fnUntraced(
  function* (path: string, bytes: Buffer) {
    const copy = join(Path.toolOutput, generateID("tool"))
    yield* FSUtil.use((fs) => fs.writeWithDirs(copy, bytes, { mode: 0o600 }))
    yield* Effect.logWarning("a file got its text back after its formatter; a copy has what it held", { path, copy })
  },
  Effect.ignore({ log: "Warn" })
)

/** A formatter that dies leaves the beginning of the text. The ending is counted, since a table may repeat it. */
function keepsEnding(before: Buffer, after: Buffer) {
  const squeezed = (bytes: Buffer) => bytes.toString().replace(/\s/g, "")
  const [old, present] = [squeezed(before), squeezed(after)]
  const ending = old.slice(-80)
  return present.split(ending).length >= old.split(ending).length
}

const isText = (bytes: Buffer) => isUtf8(bytes) && !bytes.includes(0)

/** Signs that no style explains: the text is gone, or it has passed through an encoding that lacks its characters. */
function isSpoilt(before: Buffer, after: Buffer) {
  const [old, present] = [before.toString(), after.toString()]
  const loses = (sign: RegExp) => sign.test(old) && !sign.test(present)
  return (
    !isText(after) || loses(/\S/) || loses(/\p{Script=Han}/u) || (present.includes("\uFFFD") && !old.includes("\uFFFD"))
  )
}
