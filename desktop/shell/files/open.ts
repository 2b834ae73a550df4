// Opens addresses and files with the system's programs.

import { execFile, spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync } from "node:fs"
import { isAbsolute } from "node:path"
import { promisify } from "node:util"
import { shell } from "electron"
import { isWebOrMailAddress } from "#common/network/web-address.ts"
import { isProgram, localPath } from "#desktop/shell/files/target.ts"
import { write } from "#desktop/shell/log/log.ts"
import { addressForLog } from "#desktop/shell/window/page/address.ts"

/** Opens a link that the user has clicked. It never throws. */
export async function openExternally(url: string) {
  if (/^file:/i.test(url)) return openLocalFileURL(url)
  if (!isWebOrMailAddress(url)) return write("window", "blocked external target", { url: addressForLog(url) }, "warn")
  await shell
    .openExternal(new URL(url).href)
    .catch((error: unknown) => write("window", "failed to open address", { url: addressForLog(url), error }, "error"))
}

export async function openLocalFileURL(url: string) {
  const path = localPath(url)
  if (path === undefined) return write("window", "blocked local file target", { url }, "warn")
  await openPath(path).catch((error: unknown) => write("window", "failed to open local file", { path, error }, "error"))
}

/** Opens a file. If no application is given, a program is shown in the file manager instead of being started. */
export async function openPath(path: string, application?: string) {
  // A relative path could also be read as an option of the application.
  if (!isAbsolute(path)) throw new Error("Invalid file path")
  if (application) return openWith(application, path)
  if (await isProgram(path)) return shell.showItemInFolder(path)
  // On Linux, Electron never tells whether it has opened the file. `isProgram` has reported a missing one.
  if (process.platform === "linux") return void shell.openPath(path)
  const failure = await shell.openPath(path)
  if (failure) throw new Error(failure)
}

export function revealPath(path: string) {
  if (!isAbsolute(path) || !existsSync(path)) return false
  shell.showItemInFolder(path)
  return true
}

async function openWith(application: string, path: string) {
  if (process.platform === "darwin") return void (await promisify(execFile)("open", ["-a", application, path]))
  const child = spawn(application, [path], { detached: true, stdio: "ignore" })
  child.unref()
  await once(child, "spawn")
}
