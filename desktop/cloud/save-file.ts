// Saves a download in a file that the user has chosen.

import { randomUUID } from "node:crypto"
import { createWriteStream, existsSync } from "node:fs"
import { dirname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import { move, remove, requireMovable } from "#common/node/file-in-use.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"

/**
 * Returns the size. The target is replaced atomically. `check` runs before each chunk, and cancels the download by
 * throwing.
 */
export async function saveResponse(response: Response, target: string, check: () => void) {
  // The draft isn't named after the target, because a Chinese file name may already have the maximal length.
  const draft = join(dirname(target), `.${randomUUID()}.part`)
  try {
    if (!response.ok || !response.body) throw new Error("Invalid export response")
    check()
    const file = createWriteStream(draft, { flags: "wx", flush: true })
    const closed = new Promise<void>((resolve) => file.once("close", resolve))
    // A failed pipeline doesn't wait for the file, which may be created only afterwards.
    await pipeline(checkEachChunk(response.body, check), file).finally(() => closed)
    check()
    await move(draft, target).catch((error: unknown) => {
      // This error says whether the file is open in another program.
      if (existsSync(target)) requireMovable(target)
      throw error
    })
    return file.bytesWritten
  } catch (error) {
    discardBody(response)
    await remove(draft).catch((cause: unknown) => console.warn("A partial download stays", draft, cause))
    throw error
  }
}

async function* checkEachChunk(chunks: AsyncIterable<Uint8Array>, check: () => void) {
  for await (const chunk of chunks) {
    check()
    yield chunk
  }
}
