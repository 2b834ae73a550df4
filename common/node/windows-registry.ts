// Reads keys of Windows' registry. An export is always in UTF-16, while `reg query` prints in the terminal's encoding, which
// may lack Chinese characters.

import { execFile, spawnSync } from "node:child_process"
import { randomUUID } from "node:crypto"
import { readFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"
import { removeSync } from "#common/node/file-in-use.ts"

/** Returns the texts of a key by their names. Variables in them, such as %USERPROFILE%, are replaced. */
export async function readRegistryKey(key: string): Promise<Record<string, string>> {
  const file = exportFile()
  try {
    await promisify(execFile)(registryProgram(), ["export", key, file], { windowsHide: true })
    return parseRegistryExport(readFileSync(file, "utf16le"))
  } finally {
    removeSync(file)
  }
}

export function readRegistryKeySync(key: string): Record<string, string> {
  const file = exportFile()
  try {
    spawnSync(registryProgram(), ["export", key, file], { windowsHide: true })
    return parseRegistryExport(readFileSync(file, "utf16le"))
  } finally {
    removeSync(file)
  }
}

const exportFile = () => join(tmpdir(), `quorvel-${randomUUID()}.reg`)
const registryProgram = () => join(process.env["SystemRoot"] ?? "", "System32", "reg.exe")

/** Texts with variables are in hexadecimal there, on several lines. */
export function parseRegistryExport(text: string): Record<string, string> {
  const entries = text.replace(/,\\\r\n */g, ",").matchAll(/^"(.+?)"=(?:hex\(2\):([\da-f,]+)|"(.*)")\r$/gm)
  return Object.fromEntries(
    Array.from(entries, ([, name, bytes, text]) => [name, text?.replace(/\\(.)/g, "$1") ?? expand(bytes)])
  )
}

function expand(bytes = "") {
  const text = Buffer.from(bytes.replaceAll(",", ""), "hex").toString("utf16le").replace(/\0+$/, "")
  return text.replace(/%(.+?)%/g, (whole, variable) => process.env[variable] ?? whole)
}
