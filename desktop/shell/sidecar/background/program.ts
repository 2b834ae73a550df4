// The agent server's own command line, which the app brings along.

import { execFile } from "node:child_process"
import { existsSync } from "node:fs"
import { mkdir, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { promisify } from "node:util"
import { move } from "#common/held.ts"
import { copyProgram } from "#desktop/shell/files/copy-program.ts"
import { write } from "#desktop/shell/log/log.ts"

const PROGRAM = process.platform === "win32" ? "kestrune.exe" : "kestrune"

/** `resources` is the folder of an installed app's resources, or that of the build. */
export const shippedCli = (resources: string) => join(resources, PROGRAM)

/** Runs it once, and answers what it has printed. */
export async function run(program: string, args: string[]) {
  write("utility", "v2 CLI command started", { binary: program, args })
  const { XDG_STATE_HOME: _, ...env } = process.env
  try {
    const output = await promisify(execFile)(program, args, { env, windowsHide: true })
    const [stdout, stderr] = [output.stdout.trim(), output.stderr.trim()]
    write("utility", "v2 CLI command completed", { args, stdout, stderr })
    return stdout
  } catch (error) {
    const { stdout = "", stderr = "" } = error as { stdout?: string; stderr?: string }
    const details = { args, error: String(error), stdout: stdout.trim(), stderr: stderr.trim() }
    write("utility", "v2 CLI command failed", details, "error")
    throw error
  }
}

/** Copies the program out of the app, which an update may replace while the server runs. One copy for each version. */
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
