import { spawn } from "node:child_process"
import { existsSync } from "node:fs"
import { dirname, resolve } from "node:path"
import type { Like } from "#desktop/host/electron-like.ts"
import { logFailure, resultWithin } from "#desktop/host/failure.ts"

export const shell = {
  async openExternal(url) {
    const problem = await open(new URL(url).href)
    if (problem) throw new Error(problem)
  },
  async openPath(path) {
    const problem = existsSync(path) ? await open(resolve(path)) : "Failed to open path"
    // On Linux, Electron's promise never settles.
    return process.platform === "linux" ? new Promise<never>(() => undefined) : problem
  },
  showItemInFolder(path) {
    void open(dirname(resolve(path))).then((problem) => problem && logFailure("show a folder")(problem))
  }
} satisfies Like<Electron.Shell>

/** Opens an address or an absolute path with the desktop's default program. No shell is involved. */
async function open(target: string): Promise<string> {
  const { platform } = process
  const opener = platform === "darwin" ? "open" : platform === "win32" ? "rundll32" : "xdg-open"
  const args = platform === "win32" ? ["url.dll,FileProtocolHandler", target] : [target]
  const child = spawn(opener, args, { detached: true, stdio: "ignore" })
  child.unref()
  const problem = new Promise<string>((settle) => {
    child.once("error", (error) => settle(error.message))
    child.once("exit", (code) => settle(code === 0 ? "" : `${opener} has ended with code ${code}`))
  })
  // Some of these programs run until the opened application ends.
  return (await resultWithin(2000, problem)) ?? ""
}
