// The body of an answer, on its way to whoever reads it.

interface Watch {
  /** Runs before each chunk and before the end are handed on. Its failure fails the body. */
  check?: () => Promise<unknown>
  /** What the reader is told in place of a failure. */
  explain?: (error: unknown) => unknown
  /** The body was read, has failed or was cancelled. */
  done?: () => void
}

/** The same answer with a watched body. Nothing is read ahead, so a check is as late as it can be. */
export function relay(response: Response, { check, explain = (error) => error, done }: Watch) {
  if (!response.body) {
    done?.()
    return response
  }
  const reader = response.body.getReader()
  const cancel = (reason: unknown) => {
    done?.()
    // Cancelling a body that has failed repeats its failure.
    return reader.cancel(reason).catch(() => {})
  }
  const pull = async (controller: ReadableStreamDefaultController<Uint8Array>) => {
    try {
      const chunk = await reader.read()
      await check?.()
      if (!chunk.done) return controller.enqueue(chunk.value)
      done?.()
      controller.close()
    } catch (error) {
      void cancel(error)
      throw explain(error)
    }
  }
  const { status, statusText, headers } = response
  return new Response(new ReadableStream({ pull, cancel }, { highWaterMark: 0 }), { status, statusText, headers })
}

/** The whole body. It fails as soon as there is more of it than that. */
export async function bytesOf({ body }: Response, maxBytes: number, tooLarge: string) {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.byteLength
    if (size > maxBytes) throw new Error(tooLarge)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Frees the connection of an answer that nobody will read, so it does not matter whether its body has failed. */
export function discard(response: Response) {
  response.body?.cancel().catch(() => {})
}
