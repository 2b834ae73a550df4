/**
 * Ends this process when it has nothing left to do, at the latest after 100 ms. `process.exit()` can hang: it waits for
 * V8's threads, and one that compiles may wait for the main thread to collect garbage. While a process ends by itself, that
 * can't happen.
 */
export function endProcess(exitCode: number) {
  process.exitCode = exitCode
  process.channel?.unref()
  setTimeout(process.exit, 100).unref()
}
