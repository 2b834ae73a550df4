// Watches, reads or discards the body of a response.

interface Watch {
  /** Runs before each chunk and before the end are passed on. If it throws, the body fails. */
  check?: () => Promise<unknown>
  /** Returns the error that the reader gets instead of the original one. */
  explain?: (error: unknown) => unknown
  /** Called when the body was read, has failed or was cancelled. */
  onEnd?: () => void
}

/** Returns the same response with a watched body. It doesn't read ahead, so that `check` runs as late as possible. */
export function watchBody(response: Response, { check, explain = (error) => error, onEnd }: Watch) {
  if (!response.body) {
    onEnd?.()
    return response
  }
  const reader = response.body.getReader()
  const cancel = (reason: unknown) => {
    onEnd?.()
    // Cancelling a body that has failed rejects with the same error.
    return reader.cancel(reason).catch(() => {})
  }
  const pull = async (controller: ReadableStreamDefaultController<Uint8Array>) => {
    try {
      const chunk = await reader.read()
      await check?.()
      if (!chunk.done) return controller.enqueue(chunk.value)
      onEnd?.()
      controller.close()
    } catch (error) {
      const explained = explain(error)
      void cancel(error)
      throw explained
    }
  }
  const { status, statusText, headers } = response
  return new Response(new ReadableStream({ pull, cancel }, { highWaterMark: 0 }), { status, statusText, headers })
}

/** Reads the whole body. Throws as soon as it exceeds `maxBytes`. */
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

/** Frees the connection of a response whose body isn't needed. Errors of the body are ignored. */
export function discardBody(response: Response) {
  response.body?.cancel().catch(() => {})
}
