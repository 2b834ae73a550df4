// Formatters write in place and trust the file to be theirs. Whatever one does, the text that was there is not lost.

import { isUtf8 } from "node:buffer"
import { Effect } from "effect"
import { FSUtil } from "#server/runtime/file-util.ts"

/** Tells whether the file has changed. It gets its bytes back when the formatter fails, is stopped or spoils it. */
export const rewrite = Effect.fnUntraced(function* <E, R>(path: string, formatter: Effect.Effect<unknown, E, R>) {
  const fs = yield* FSUtil
  const read = Effect.map(fs.readFile(path), (bytes) => Buffer.from(bytes))
  const before = yield* read
  // They read every file as UTF-8, and would write a GBK file back with each Chinese character replaced.
  if (!isText(before)) return false
  const { mode } = yield* fs.stat(path)

  const restore = Effect.gen(function* () {
    const present = yield* Effect.orElseSucceed(read, () => undefined)
    if (!present?.equals(before)) yield* fs.writeWithDirs(path, before, { mode: mode & 0o7777 })
  })

  const after = yield* Effect.andThen(formatter, read).pipe(Effect.onError(() => Effect.orDie(restore)))
  if (!isSpoilt(before, after)) return !after.equals(before)
  yield* Effect.uninterruptible(Effect.orDie(restore))
  yield* Effect.logWarning("the formatter's result was damaged and has been dropped", { path })
  return false
})

const isText = (bytes: Buffer) => isUtf8(bytes) && !bytes.includes(0)

/** Signs that no style explains: the text is gone, or it has passed through an encoding that lacks its characters. */
const isSpoilt = (before: Buffer, after: Buffer) => {
  const [old, present] = [before.toString(), after.toString()]
  const loses = (sign: RegExp) => sign.test(old) && !sign.test(present)
  return (
    !isText(after) || loses(/\S/) || loses(/\p{Script=Han}/u) || (present.includes("\uFFFD") && !old.includes("\uFFFD"))
  )
}
