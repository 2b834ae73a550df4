// Imports code from the user's disk: plugins, custom tools and installed packages.

import { stat } from "node:fs/promises"
import { createRequire } from "node:module"
import { isAbsolute } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"

type Exports = Readonly<Record<string, unknown>>

/** Defined in releases, which run as a plain script and have no `import()` of their own. */
declare const releaseImport: ((specifier: string) => Promise<Exports>) | undefined

/** Takes an absolute path, a file URL, or the name of one of the server's own packages. */
export async function importModule(target: string): Promise<Exports> {
  if (!process.features.typescript) await import("#server/runtime/typescript/loader.ts")
  const address = isAbsolute(target) ? pathToFileURL(target).href : target
  const specifier = address.startsWith("file:") ? await addressOfVersion(address) : address
  return typeof releaseImport === "function" ? releaseImport(specifier) : import(/* @vite-ignore */ specifier)
}

const firstVersions = new Map<string, number>()

/** Node keeps what it has once imported from an address, also an error. A file that the user has edited needs another. */
async function addressOfVersion(address: string) {
  const { mtimeMs } = await stat(fileURLToPath(address)).catch(() => ({ mtimeMs: 0 }))
  const firstVersion = firstVersions.get(address) ?? mtimeMs
  firstVersions.set(address, firstVersion)
  return mtimeMs === firstVersion ? address : `${address}?${mtimeMs}`
}

/**
 * Finds a package that is installed for the code in a folder. Returns undefined if there is none. Resolves from this
 * file and not from the folder, whose package.json could otherwise present its own files as any package.
 */
function resolve(specifier: string, directory: string) {
  try {
    return createRequire(import.meta.url).resolve(specifier, { paths: [directory] })
  } catch {
    return undefined
  }
}

export const Module = { resolve }
