// Code from the user's disk: plugins, custom tools, installed packages.

import { createRequire } from "node:module"
import { isAbsolute } from "node:path"
import { pathToFileURL } from "node:url"

type Exports = Readonly<Record<string, unknown>>

/** A release runs as a plain script, which can't import; its starter hands this in. */
declare const releaseImport: ((specifier: string) => Promise<Exports>) | undefined

/** Takes an absolute path, a file URL, or the name of one of the server's own packages. */
export async function importModule(target: string): Promise<Exports> {
  if (!process.features.typescript) await import("#server/runtime/typescript/loader.ts")
  const specifier = isAbsolute(target) ? pathToFileURL(target).href : target
  return typeof releaseImport === "function" ? releaseImport(specifier) : import(/* @vite-ignore */ specifier)
}

/**
 * The file of a package that is installed for the code in a folder; nothing when there is none. It is looked for from
 * elsewhere, since to code in the folder itself a package.json there could pass off its own files as any package.
 */
function resolve(specifier: string, directory: string) {
  try {
    return createRequire(import.meta.url).resolve(specifier, { paths: [directory] })
  } catch {
    return undefined
  }
}

export const Module = { resolve }
