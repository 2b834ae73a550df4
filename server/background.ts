// Runs the server in the background. The parent process waits for the address and then disconnects.

import { once } from "node:events"
import { readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { endProcess } from "#common/node/end-process.ts"
import { useEnvProxy } from "#common/node/env-proxy.ts"
import { lockFile } from "#common/node/lock-file.ts"
import { Path } from "#server/runtime/global.ts"
import { lockPath, recordPath, type ServiceInput, type ServiceRecord } from "#server/service.ts"

export async function run() {
  const firstMessage = once(process, "message")
  const lock = lockFile(lockPath)
  // The reference in this listener keeps the lock from being garbage collected, which would release it.
  process.once("exit", () => {
    rmSync(recordPath, { force: true })
    lock.close()
  })
  const writeRecord = (fields: ServiceRecord) =>
    writeFileSync(recordPath, JSON.stringify({ pid: process.pid, ...fields }), { mode: 0o600 })
  writeRecord({})

  const [{ secrets, options }] = (await firstMessage) as [ServiceInput]
  const { KESTRUNE_SERVER_PASSWORD, ...others } = secrets
  Object.assign(process.env, others)
  useEnvProxy(console.warn)
  try {
    const { serve } = await import("#server/serve.ts")
    const password = takePassword() ?? KESTRUNE_SERVER_PASSWORD
    const url = await serve({ ...options, username: "kestrune", ...(password && { password }) })
    writeRecord({ url, isOpen: !password })
    process.send?.({ url })
  } catch (error) {
    // The end of this process releases the lock.
    process.send?.({ error: (error as Error).message }, () => endProcess(1))
    return
  }
  if (process.connected) process.disconnect()
}

/**
 * Reads the password from a file that the parent process may have written. The file is deleted, so that no command of
 * the agent can read it.
 */
function takePassword() {
  const file = join(Path.state, "password")
  try {
    const password = readFileSync(file, "utf8")
    rmSync(file)
    return password
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined
    throw error
  }
}
