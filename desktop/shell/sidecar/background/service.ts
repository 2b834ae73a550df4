// The background server of one account, controlled by the commands of its own program.

import { execFile } from "node:child_process"
import { randomUUID } from "node:crypto"
import { mkdir, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { promisify } from "node:util"
import { move } from "#common/held.ts"
import { isLoopback } from "#common/loopback.ts"
import { write } from "#desktop/shell/log/log.ts"
import { USERNAME } from "#desktop/shell/sidecar/message.ts"
import type { Own } from "#desktop/shell/sidecar/supervisor.ts"
import { type Account, accountStorage } from "#desktop/shell/storage/account/layout.ts"

interface ServiceInput {
  program: string
  userDataPath: string
  account: Account
  /** For the server's plugins. */
  secrets: Record<string, string>
}

/**
 * Applies to each command separately. `execFile` kills a command that exceeds it and rejects.
 */
const COMMAND_TIMEOUT_MS = 30_000

/** Replaces whatever service the account has, also one that an earlier run of the app has left behind. */
export async function startAccountCli({ program, userDataPath, account, secrets }: ServiceInput, own: Own) {
  const { environment } = accountStorage(userDataPath, account)
  const folder = join(environment.XDG_STATE_HOME, "kestrune")
  const password = randomUUID()
  let isClosed = false

  // Rejects with a general message if the command fails or times out, and keeps the original error
  // as the cause. Only the start passes `more`, so the secrets don't reach stop and status.
  async function service(command: "start" | "status" | "stop", more = {}) {
    // Later entries win: the account's folders replace those of the app's own environment.
    const env = { ...process.env, ...environment, KESTRUNE_CLIENT: "desktop", ...more }
    const options = { env, timeout: COMMAND_TIMEOUT_MS, windowsHide: true }
    try {
      return (await promisify(execFile)(program, ["service", command], options)).stdout.trim()
    } catch (cause) {
      write("utility", "background service command failed", { command, error: cause }, "error")
      throw new Error("Account background CLI command failed", { cause })
    }
  }

  // A successful stop command is not enough; the status has to be exactly "stopped" after
  // trimming, otherwise the start is given up.
  async function shutDown() {
    await service("stop")
    if ((await service("status")) !== "stopped") throw new Error("Account background CLI has not stopped")
  }

  async function startUp() {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await shutDown()
    // `stop` may have set the flag during any of the awaits, so it is read again before each step
    // that would bring the service closer to running.
    refuseWhenClosed()
    // Written while no service runs and before the new one starts. The password is passed neither
    // as an argument nor in the environment.
    await writePassword(folder, password)
    refuseWhenClosed()
    const url = await service("start", secrets)
    if (!isClosed && isLocalAddress(url)) return url
    // The service may be running despite the unusable answer or the quit, so it is stopped before
    // the error is thrown. After a quit, the error says cancelled instead of invalid endpoint.
    await shutDown()
    refuseWhenClosed()
    throw new Error("Account background CLI returned an invalid local endpoint")
  }

  function refuseWhenClosed() {
    if (isClosed) throw new Error("Account background CLI startup cancelled")
  }

  // `own` receives a function that begins the start, and the resulting object lets its holder stop
  // the service even before the start has finished.
  const { started } = own(() => {
    const started = startUp()
    return {
      started,
      async stop() {
        isClosed = true
        // Waits for the start to end, whatever its result, so that the stop command can't overtake
        // a start command and leave a service running.
        await started.catch(() => undefined)
        await shutDown()
      }
    }
  })
  return { url: await started, username: USERNAME, password }
}

/** As a whole, and in a new file: nobody can have opened it before. */
async function writePassword(folder: string, password: string) {
  const temporary = join(folder, `password.${randomUUID()}.tmp`)
  await writeFile(temporary, password, { flag: "wx", mode: 0o600 })
  await move(temporary, join(folder, "password"))
}

/** The pages send the password wherever this leads. */
export function isLocalAddress(address: string) {
  // Gives null instead of throwing for text that is no URL, which the `?.` below turns into a
  // refusal.
  const url = URL.parse(address)
  if (url?.protocol !== "http:" || !isLoopback(url.hostname)) return false
  return !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash
}
