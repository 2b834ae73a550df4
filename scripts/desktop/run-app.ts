// Runs the app, which reports its first window by creating a file.

import type { SpawnOptions } from "node:child_process"
import { randomUUID } from "node:crypto"
import { existsSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { run } from "#scripts/run.ts"

const WINDOW_LIMIT_MS = 60_000

export function runApp(program: string, args: readonly string[], { env, ...options }: SpawnOptions) {
  const shownFile = join(tmpdir(), `quorvel-shown-${randomUUID()}`)
  const app = run(program, args, { ...options, env: { ...env, QUORVEL_SHOWN_FILE: shownFile } })
  const isRunning = () => app.child.exitCode === null && app.child.signalCode === null
  let isReported = false
  const hasShownWindow = () => (isReported ||= existsSync(shownFile))
  const ended = app.ended.finally(() => {
    hasShownWindow()
    rmSync(shownFile, { force: true })
  })

  /** Returns false if the app has ended without a window, or still has none when the time is up. */
  async function waitForWindow(limitMs = WINDOW_LIMIT_MS) {
    const deadline = performance.now() + limitMs
    while (isRunning() && !hasShownWindow() && performance.now() < deadline) await sleep(100)
    return hasShownWindow()
  }

  return { ...app, ended, isRunning, hasShownWindow, waitForWindow }
}
