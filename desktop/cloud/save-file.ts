// A download on its way into a file of the user's.

import { randomUUID } from "node:crypto"
import { createWriteStream } from "node:fs"
import { rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import { move } from "#common/held.ts"
import { discard } from "#desktop/cloud/request/stream.ts"

/** The target is replaced whole or not at all. `check` ends the saving by throwing. Answers the size. */
export async function saveResponse(response: Response, target: string, check: () => void) {
  // Not named after the target: a Chinese title alone can be as long as the file system allows.
  const draft = join(dirname(target), `.${randomUUID()}.part`)
  try {
    if (!response.ok || !response.body) throw new Error("Invalid export response")
    check()
    const file = createWriteStream(draft, { flags: "wx", flush: true })
    const closed = new Promise<void>((resolve) => file.once("close", resolve))
    // A failed pipeline does not wait for its file, which may only then come into being.
    await pipeline(checked(response.body, check), file).finally(() => closed)
    check()
    await move(draft, target)
    return file.bytesWritten
  } catch (error) {
    discard(response)
    await rm(draft, { force: true }).catch((cause: unknown) => console.warn("A partial download stays", draft, cause))
    throw error
  }
}

async function* checked(chunks: AsyncIterable<Uint8Array>, check: () => void) {
  for await (const chunk of chunks) {
    check()
    yield chunk
  }
}
