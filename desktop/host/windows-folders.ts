// Reads from Windows' registry where the user's folders are. OneDrive moves some of them, and the user can move all.

import { spawnSync } from "node:child_process"
import { randomUUID } from "node:crypto"
import { readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { logFailure } from "#desktop/host/failure.ts"

const KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders"
const registryNames = {
  DESKTOP: "Desktop",
  DOCUMENTS: "Personal",
  DOWNLOAD: "{374DE290-123F-4565-9164-39C4925E467B}",
  PICTURES: "My Pictures"
}

export type UserFolder = keyof typeof registryNames

let folders: Record<string, string> | undefined

export function windowsFolder(name: UserFolder): string | undefined {
  folders ??= parseFolders(exportKey())
  return folders[registryNames[name]]
}

/** The export is always in UTF-16. `reg query` prints in the terminal's encoding, which may lack Chinese characters. */
function exportKey(): string {
  const file = join(tmpdir(), `quorvel-folders-${randomUUID()}.reg`)
  const program = join(process.env["SystemRoot"] ?? "", "System32", "reg.exe")
  try {
    spawnSync(program, ["export", KEY, file], { windowsHide: true })
    return readFileSync(file, "utf16le")
  } catch (error) {
    logFailure("find the user's folders")(error)
    return ""
  } finally {
    rmSync(file, { force: true })
  }
}

/** `text` is the output of `reg export`. Paths with variables are in hexadecimal there, on several lines. */
export function parseFolders(text: string): Record<string, string> {
  const entries = text.replace(/,\\\r\n */g, ",").matchAll(/^"(.+?)"=(?:hex\(2\):([\da-f,]+)|(".+"))\r$/gm)
  return Object.fromEntries(
    Array.from(entries, ([, name, bytes, path]) => [name, path ? JSON.parse(path) : expand(bytes)])
  )
}

function expand(bytes = "") {
  const path = Buffer.from(bytes.replaceAll(",", ""), "hex").toString("utf16le").replace(/\0+$/, "")
  return path.replace(/%(.+?)%/g, (whole, variable) => process.env[variable] ?? whole)
}
