// Ends process trees on Windows, which has no process groups, and no signals that a program could handle.

import { execFile } from "node:child_process"
import { promisify } from "node:util"

export const taskkillArguments = (pids: readonly number[]) => [
  ...pids.flatMap((pid) => ["/pid", String(pid)]),
  "/T",
  "/F"
]

/** Returns false if the process has already ended, or may not be ended. */
export const killTreeOnWindows = (pid: number) =>
  promisify(execFile)("taskkill", taskkillArguments([pid]), { windowsHide: true }).then(
    () => true,
    () => false
  )
