// Windows has neither process groups nor signals that a program could act on: there "taskkill" ends whole trees.

import { execFile } from "node:child_process"
import { promisify } from "node:util"

export const taskkill = (pids: readonly number[]) => [...pids.flatMap((pid) => ["/pid", String(pid)]), "/T", "/F"]

/** False when it has ended, or may not be ended. */
export const killTreeOnWindows = (pid: number) =>
  promisify(execFile)("taskkill", taskkill([pid]), { windowsHide: true }).then(
    () => true,
    () => false
  )
