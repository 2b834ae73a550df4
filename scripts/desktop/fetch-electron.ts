// Runs the `electron` package's own download, which has no time limit, and gives up when nothing has arrived for ten seconds.

const plainFetch = fetch

globalThis.fetch = async (...args) => {
  const stall = setTimeout(() => {
    console.error("Nothing has arrived for ten seconds.")
    process.exit(1)
  }, 10_000)
  const response = await plainFetch(...args)
  if (!response.ok || !response.body) return response
  const watch = new TransformStream<Uint8Array>({
    transform(chunk, out) {
      stall.refresh()
      out.enqueue(chunk)
    },
    flush: () => clearTimeout(stall)
  })
  return new Response(response.body.pipeThrough(watch), response)
}

await import(import.meta.resolve("electron/install.js"))
