// A browser ends with its pipe, but not when the program was killed while it was still starting: it then lives on and
// keeps the profile from the next start.

import { execFile } from "node:child_process"
import { readlink } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"
import { report } from "#desktop/host/failure.ts"

const END_LIMIT_MS = 5000
const CHECK_MS = 50

/** To be called under the instance lock, which says that nobody needs such a browser any more. */
export async function endLeftover(profile: string) {
  // At the first signal it still writes its cookies and storage.
  for (const signal of ["SIGTERM", "SIGKILL"] as const) {
    const pid = await leftover(profile)
    if (!pid) return
    send(pid, signal)
    for (const limit = Date.now() + END_LIMIT_MS; Date.now() < limit; await sleep(CHECK_MS))
      if (!(await leftover(profile))) return
  }
}

function send(pid: number, signal: NodeJS.Signals) {
  try {
    process.kill(pid, signal)
  } catch (error) {
    // It can end by itself meanwhile.
    report("end the browser of an earlier start")(error)
  }
}

/** The browser that the profile's lock names. Its number may be another program's by now, so its switches must agree. */
async function leftover(profile: string) {
  const lock = await readlink(join(profile, "SingletonLock")).catch(() => "")
  const pid = /-(\d+)$/.exec(lock)?.[1]
  if (!pid) return undefined
  const { stdout } = await promisify(execFile)("ps", ["-ww", "-o", "args=", "-p", pid]).catch(() => ({ stdout: "" }))
  return `${stdout.trimEnd()} `.includes(`--user-data-dir=${profile} `) ? Number(pid) : undefined
}
