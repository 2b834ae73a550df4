// Puts a new version in the place of a file without losing what other programs write to it at the same time.

import { appendFileSync, lstatSync, readFileSync, renameSync } from "node:fs"
import { appendFile, readFile } from "node:fs/promises"
import { dirname } from "node:path"
import { moveSync, remove, retryWhileInUse } from "#common/node/file-in-use.ts"
import { makeAside } from "#server/runtime/file/aside.ts"

export type Expected = Uint8Array | "no file"

interface Exchange {
  readonly file: string
  readonly expected: Expected
  /** The new version, and a temporary file that contains it. Without them, the file is deleted. */
  readonly next?: { readonly content: Uint8Array; readonly temporary: string } | undefined
}

/**
 * Keeps text that was added at the end of the file. Returns false if another program has changed it in any other way.
 * Then the file is left as that program wrote it.
 */
export async function exchange({ file, expected, next }: Exchange): Promise<boolean> {
  const aside = makeAside(dirname(file))
  let added: Uint8Array = Buffer.alloc(0)
  const spare = await retryWhileInUse(async () => {
    // Nothing here waits, so there is hardly any time for another change.
    const current = contentOf(file)
    if (expected === "no file" || current === "no file") {
      if (current === expected && next !== undefined) renameSync(next.temporary, file)
      return current === expected
    }
    const newText = addedTo(expected, current)
    if (newText === undefined || (newText.length > 0 && !endAlike(expected, next?.content))) return false
    if (next !== undefined && newText.length > added.length) {
      appendFileSync(next.temporary, newText.subarray(added.length))
    }
    added = newText
    return aside.put(file, next?.temporary)
  })
  if (typeof spare === "boolean" || expected === "no file") return spare !== false
  try {
    // Programs write through a link to its target.
    if (lstatSync(spare).isSymbolicLink()) return true
    await aside.settle()
    const old = Buffer.concat([expected, added])
    return await keepLateWrites({ file, spare, old, next: next && Buffer.concat([next.content, added]) })
  } catch (error) {
    // The disk may be full. The late text is only in the old version, which is removed below.
    moveSync(spare, file)
    throw error
  } finally {
    await remove(spare)
    aside.close()
  }
}

interface Exchanged {
  readonly file: string
  /** The old version, which contained `old` when it was exchanged. */
  readonly spare: string
  readonly old: Buffer
  readonly next: Buffer | undefined
}

/** Saves what a program wrote to the old version, because it had opened the file before the exchange. */
async function keepLateWrites({ file, spare, old, next }: Exchanged) {
  const lateText = addedTo(old, await readFile(spare))
  if (lateText?.length === 0) return true
  if (lateText !== undefined && endAlike(old, next)) {
    await appendFile(file, lateText)
    return true
  }
  const current = contentOf(file)
  const added = addedTo(next ?? Buffer.alloc(0), current === "no file" ? Buffer.alloc(0) : current)
  // Otherwise the whole file was saved once more, which replaces the late change.
  if (added !== undefined) {
    if (added.length > 0) appendFileSync(spare, added)
    moveSync(spare, file)
  }
  return false
}

function contentOf(file: string): Buffer | "no file" {
  try {
    return readFileSync(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return "no file"
    throw error
  }
}

/** Returns what follows the old content, or undefined if the new one doesn't begin with it. */
const addedTo = (old: Uint8Array, content: Buffer) =>
  content.subarray(0, old.length).equals(old) ? content.subarray(old.length) : undefined

/** Whether a text that was added to one version can be added to the other, such as a line after a line feed. */
const endAlike = (one: Uint8Array, other: Uint8Array | undefined) => other !== undefined && one.at(-1) === other.at(-1)
