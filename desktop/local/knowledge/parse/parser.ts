// Parses files in a worker thread, which is terminated if a file takes too long.

import { Worker } from "node:worker_threads"
import { ParseFailure } from "#desktop/local/knowledge/parse/failure.ts"
import type { Parsed } from "#desktop/local/knowledge/parse/parse.ts"
import { say } from "#desktop/local/say.ts"

export interface Order {
  name: string
  path: string
}

export type Outcome = Parsed | { failure: string }
/** In the build, the worker is a bundle beside this one. */
const ENTRY = import.meta.url.endsWith(".ts") ? "./entry.ts" : "./parse-worker.mjs"
/** A file that needs more memory ends only the worker, not this process. */
const MAX_HEAP_MB = 1024
const LIMITS = {
  timeMs: 120_000,
  /** The most that the whole process may grow. A worker's heap limit doesn't include buffers, such as unpacked data. */
  growthMB: 2048
}
const GROWTH_CHECK_MS = 100
const TOO_MUCH = say("tooMuch")
/** Starting a worker takes as long as parsing ten papers, so it is kept for a while. */
const IDLE_MS = 30_000

export function createParser(limits = LIMITS) {
  let worker: Worker | undefined
  let idle: NodeJS.Timeout | undefined

  function stop() {
    clearTimeout(idle)
    void worker?.terminate()
    worker = undefined
  }

  async function outcomeOf(order: Order) {
    clearTimeout(idle)
    const current = (worker ??= start())
    const { promise, resolve, reject } = Promise.withResolvers<Outcome>()
    const timer = setTimeout(() => reject(new ParseFailure(say("timeout"))), limits.timeMs)
    const mostMemory = process.memoryUsage.rss() + limits.growthMB * 2 ** 20
    const watch = setInterval(() => {
      if (process.memoryUsage.rss() > mostMemory) reject(new ParseFailure(TOO_MUCH))
    }, GROWTH_CHECK_MS)
    const fail = (error: NodeJS.ErrnoException) =>
      reject(error.code === "ERR_WORKER_OUT_OF_MEMORY" ? new ParseFailure(TOO_MUCH) : error)
    const exit = () => reject(new Error("The parser has ended"))
    current.on("message", resolve).on("error", fail).on("exit", exit)
    try {
      current.postMessage(order)
      return await promise
    } catch (error) {
      if (worker === current) stop()
      throw error
    } finally {
      clearTimeout(timer)
      clearInterval(watch)
      current.off("message", resolve).off("error", fail).off("exit", exit)
      idle = setTimeout(stop, IDLE_MS).unref()
    }
  }

  return {
    /** Must not be called again before the promise has settled. */
    async parse(order: Order) {
      const outcome = await outcomeOf(order)
      if ("failure" in outcome) throw new ParseFailure(outcome.failure)
      return outcome
    },
    stop
  }
}

const start = () =>
  new Worker(new URL(ENTRY, import.meta.url), {
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB }
  }).on("error", (error) => console.warn("The parser has failed", error))
