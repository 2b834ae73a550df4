// Ends a browser that was left by an earlier start. A browser ends when its pipe closes, except if the program was
// killed while the browser was starting. It then continues to run and blocks the profile.

import { execFile } from "node:child_process"
import { readlink } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"
import { logFailure } from "#desktop/host/failure.ts"

const END_LIMIT_MS = 5000
const CHECK_MS = 50

/** The caller must hold the instance lock, which guarantees that no other program uses the browser. */
export async function endLeftoverBrowser(profile: string) {
  // After SIGTERM, the browser still writes its cookies and storage.
  for (const signal of ["SIGTERM", "SIGKILL"] as const) {
    const pid = await findLeftoverBrowser(profile)
    if (!pid) return
    sendSignal(pid, signal)
    for (const deadline = Date.now() + END_LIMIT_MS; Date.now() < deadline; await sleep(CHECK_MS))
      if (!(await findLeftoverBrowser(profile))) return
  }
}

function sendSignal(pid: number, signal: NodeJS.Signals) {
  try {
    process.kill(pid, signal)
  } catch (error) {
    // The browser may have ended meanwhile.
    logFailure("end the browser of an earlier start")(error)
  }
}

/**
 * Returns the process id in the profile's lock file. The id may have been reused by another program, so the command
 * line must contain the profile too.
 */
async function findLeftoverBrowser(profile: string) {
  const lock = await readlink(join(profile, "SingletonLock")).catch(() => "")
  const pid = /-(\d+)$/.exec(lock)?.[1]
  if (!pid) return undefined
  const { stdout } = await promisify(execFile)("ps", ["-ww", "-o", "args=", "-p", pid]).catch(() => ({ stdout: "" }))
  return `${stdout.trimEnd()} `.includes(`--user-data-dir=${profile} `) ? Number(pid) : undefined
}
