// Runs the agent server as a background service instead of a process of this app. The service is controlled by the
// commands of its own program.

import { execFile } from "node:child_process"
import { randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { mkdir, rm, writeFile } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { promisify } from "node:util"
import { isLoopback } from "#common/network/loopback.ts"
import { move } from "#common/node/file-in-use.ts"
import { copyProgram } from "#desktop/shell/files/copy-program.ts"
import { write } from "#desktop/shell/log/log.ts"
import { USERNAME } from "#desktop/shell/sidecar/message.ts"
import type { Launch, StartTracked } from "#desktop/shell/sidecar/supervisor.ts"
import { workingDirectory } from "#desktop/shell/sidecar/working-directory.ts"
import { type Account, accountStorage } from "#desktop/shell/storage/account/layout.ts"

interface ServiceInput {
  program: string
  userDataPath: string
  documents: string
  account: Account
  /** Secrets for the server's plugins. */
  secrets: Record<string, string>
}

const COMMAND_TIMEOUT_MS = 30_000

interface BackgroundInput {
  packaged: boolean
  resources: string
  userDataPath: string
  /** The user's documents folder, which contains the first project. */
  documents: string
  secrets: () => Record<string, string>
}

/** Set at build time. "v2" selects the background service. */
export const SIDECAR_VERSION = process.env["SIDECAR_VERSION"]

const PROGRAM = process.platform === "win32" ? "kestrune.exe" : "kestrune"

export function startBackgroundCli({ packaged, resources, userDataPath, documents, secrets }: BackgroundInput): Launch {
  return async (account, startTracked) => {
    const bundledCli = bundledCliPath(resources)
    write("utility", "v2 CLI executable resolved", { path: bundledCli, packaged })
    const version = await runCli(bundledCli, ["--version"])
    const program = packaged ? await installCli(bundledCli, version, userDataPath) : bundledCli
    const connection = await startAccountCli(
      { program, userDataPath, documents, account, secrets: secrets() },
      startTracked
    )
    // The service already answers when `startAccountCli` returns.
    return { connection, waitUntilHealthy: async () => undefined }
  }
}

/** Starts the account's service. A running one is stopped first, even if an earlier run of the app has started it. */
export async function startAccountCli(
  { program, userDataPath, documents, account, secrets }: ServiceInput,
  startTracked: StartTracked
) {
  const storage = accountStorage(userDataPath, account)
  const { environment } = storage
  const folder = join(environment.XDG_STATE_HOME, "kestrune")
  const password = randomUUID()
  let isClosed = false

  async function runServiceCommand(command: "start" | "status" | "stop", extraEnvironment = {}) {
    const env = { ...process.env, ...environment, KESTRUNE_CLIENT: "desktop", ...extraEnvironment }
    const cwd = workingDirectory(documents, storage)
    const options = { cwd, env, timeout: COMMAND_TIMEOUT_MS, windowsHide: true }
    try {
      return (await promisify(execFile)(program, ["service", command], options)).stdout.trim()
    } catch (cause) {
      write("utility", "background service command failed", { command, error: cause }, "error")
      throw new Error("Account background CLI command failed", { cause })
    }
  }

  async function shutDown() {
    await runServiceCommand("stop")
    if ((await runServiceCommand("status")) !== "stopped") throw new Error("Account background CLI has not stopped")
  }

  async function startUp() {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await shutDown()
    throwIfClosed()
    await writePassword(folder, password)
    throwIfClosed()
    const url = await runServiceCommand("start", secrets)
    if (!isClosed && isLocalAddress(url)) return url
    await shutDown()
    throwIfClosed()
    throw new Error("Account background CLI returned an invalid local endpoint")
  }

  function throwIfClosed() {
    if (isClosed) throw new Error("Account background CLI startup cancelled")
  }

  const { started } = startTracked(() => {
    const started = startUp()
    return {
      started,
      async stop() {
        isClosed = true
        await started.catch(() => undefined)
        await shutDown()
      }
    }
  })
  return { url: await started, username: USERNAME, password }
}

/** Writes the password to a new file and then renames it, so that no other program can have the file open. */
async function writePassword(folder: string, password: string) {
  const temporary = join(folder, `password.${randomUUID()}.tmp`)
  await writeFile(temporary, password, { flag: "wx", mode: 0o600 })
  await move(temporary, join(folder, "password"))
}

/** Returns whether the address is local, because the pages send the password to it. */
export function isLocalAddress(address: string) {
  const url = URL.parse(address)
  if (url?.protocol !== "http:" || !isLoopback(url.hostname)) return false
  return !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash
}

/** `resources` is the resources folder of an installed app, or that of the build. */
const bundledCliPath = (resources: string) => join(resources, PROGRAM)

/** Runs a command of the program, and returns its output. */
export async function runCli(program: string, args: string[]) {
  write("utility", "v2 CLI command started", { binary: program, args })
  const { XDG_STATE_HOME: _, ...env } = process.env
  try {
    const output = await promisify(execFile)(program, args, { env, windowsHide: true })
    const stdout = output.stdout.trim()
    const stderr = output.stderr.trim()
    write("utility", "v2 CLI command completed", { args, stdout, stderr })
    return stdout
  } catch (error) {
    const { stdout = "", stderr = "" } = error as { stdout?: string; stderr?: string }
    const details = { args, error: String(error), stdout: stdout.trim(), stderr: stderr.trim() }
    write("utility", "v2 CLI command failed", details, "error")
    throw error
  }
}

/**
 * Copies the program out of the app, because an update may replace the app while the server runs. Each version has its
 * own copy.
 */
export async function installCli(source: string, version: string, userDataPath: string) {
  const path = join(userDataPath, "cli", version.replace(/[^\w.-]/g, "-"), basename(source))
  if (existsSync(path)) {
    write("utility", "v2 CLI staged executable reused", { path, version })
    return path
  }
  const temporary = `${path}.${process.pid}.tmp`
  await mkdir(dirname(path), { recursive: true })
  try {
    await copyProgram(source, temporary, 0o755)
    await move(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
  write("utility", "v2 CLI executable staged", { source, path, version })
  return path
}
