// Collects the call stacks of an unresponsive page, so that the log shows where it hangs.

import { write } from "#desktop/shell/log/log.ts"

interface SampledPage {
  name: string
  url: () => string
  /** False if the page is closed, or if its developer tools are open, because a breakpoint is no hang. */
  canSample: () => boolean
  callStack: () => Promise<string | void>
}

const SAMPLE_INTERVAL_MS = 1000
const SAMPLE_PERIOD_MS = 15_000

export function createUnresponsiveSampler(page: SampledPage) {
  let run: { counts: Map<string, number>; next: NodeJS.Timeout; end: NodeJS.Timeout } | undefined

  function start() {
    if (run || !page.canSample()) return
    run = {
      counts: new Map(),
      next: setTimeout(sample, SAMPLE_INTERVAL_MS),
      end: setTimeout(stopAndFlush, SAMPLE_PERIOD_MS)
    }
  }

  async function sample() {
    const sampledRun = run
    if (!sampledRun || !page.canSample()) return
    try {
      const stack = await page.callStack()
      if (stack) sampledRun.counts.set(stack, (sampledRun.counts.get(stack) ?? 0) + 1)
    } catch (error) {
      write("window", "failed to collect unresponsive sample", { window: page.name, error }, "error")
    }
    if (run === sampledRun) sampledRun.next = setTimeout(sample, SAMPLE_INTERVAL_MS)
  }

  /** Returns whether it was sampling. */
  function stopAndFlush() {
    if (!run) return false
    clearTimeout(run.next)
    clearTimeout(run.end)
    const stacks = [...run.counts].sort(([, a], [, b]) => b - a)
    run = undefined
    if (stacks.length === 0) return true
    const lines = [
      "renderer unresponsive samples",
      `Window: ${page.name}`,
      `URL: ${page.url()}`,
      ...stacks.map(([stack, count]) => `<${count}> ${stack}`),
      `Total Samples: ${stacks.reduce((sum, [, count]) => sum + count, 0)}`
    ]
    write("window", lines.join("\n"), undefined, "error")
    return true
  }

  return { start, stopAndFlush }
}
