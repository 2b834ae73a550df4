// Reads a package's "package.json".

import { readFile } from "node:fs/promises"
import { createRequire } from "node:module"
import { join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { Effect, Schema } from "effect"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { contains } from "#server/runtime/file/path.ts"

export class NpmError extends Schema.TaggedError<NpmError>()("NpmError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export const npmError = (cause: unknown) => new NpmError({ message: errorMessage(cause), cause })

export interface Package {
  readonly dir: string
  /** The path of the manifest. */
  readonly manifestPath: string
  readonly json: JsonRecord
}

export const readPackage = Effect.fnUntraced(function* (dir: string) {
  const manifestPath = join(dir, "package.json")
  const json = parseManifest(yield* Effect.tryPromise({ try: () => readFile(manifestPath, "utf8"), catch: npmError }))
  if (json === undefined) return yield* new NpmError({ message: `${manifestPath} holds no JSON object` })
  return { dir, manifestPath, json } satisfies Package
})

function parseManifest(text: string): JsonRecord | undefined {
  const json = parseJson(text.replace(/^\uFEFF/, ""))
  return isRecord(json) ? json : undefined
}

/**
 * Returns the names of all dependencies. For an invalid manifest, the result isn't empty, so that the installer runs
 * and reports the error.
 */
export function dependenciesIn(manifest: string): readonly string[] {
  const json = parseManifest(manifest)
  if (json === undefined) return ["package.json"]
  const lists = [json["dependencies"], json["devDependencies"], json["optionalDependencies"]]
  return lists.flatMap((list) => (isRecord(list) ? Object.keys(list) : []))
}

/** Returns the file that an import of the package would load. */
export function entrypointOf(found: Package) {
  const { exports } = found.json
  if (exports === undefined) return resolvePackagePath(found, packageMain(found) ?? "index.js")
  const path = extractExportValue(isRecord(exports) && "." in exports ? exports["."] : exports)
  return path === undefined ? undefined : resolvePackagePath(found, path)
}

export const packageMain = ({ json: { main } }: Package) => (typeof main === "string" && main.trim()) || undefined

const conditions = ["node", "import", "default"]

/** Resolves a value of "exports" to the path for `import`, or else to the one for `require`. */
export function extractExportValue(value: unknown): string | undefined {
  if (typeof value === "string") return value
  if (Array.isArray(value)) return value.map(extractExportValue).find((path) => path !== undefined)
  if (!isRecord(value)) return undefined
  const names = [...Object.keys(value).filter((name) => conditions.includes(name)), "require"]
  return extractExportValue(names.map((name) => value[name]))
}

/** Returns the file URL of a module in the package, or undefined if it doesn't exist or is outside of the package. */
export function resolvePackagePath({ dir, manifestPath }: Package, path: string) {
  const file = resolve(dir, path)
  if (!contains(dir, file)) return undefined
  try {
    // A manifest may omit the extension or name a folder, which `import` doesn't support.
    return pathToFileURL(createRequire(manifestPath).resolve(file)).href
  } catch {
    return undefined
  }
}

/** Returns the name of an executable: the wanted one, or else the only one, or the one with the name of the package. */
export function executableName({ json: { name, bin } }: Pick<Package, "json">, wantedName?: string) {
  const defaultName = String(name).replace(/^@[^/]+\//, "")
  const names = typeof bin === "string" ? [defaultName] : isRecord(bin) ? Object.keys(bin) : []
  return wantedName === undefined && names.length === 1
    ? names[0]
    : names.find((name) => name === (wantedName ?? defaultName))
}
