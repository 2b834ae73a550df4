// Runs npm's installer, restricted to packages of the registry and without running their scripts.

import { Effect } from "effect"
import type { AliasResult } from "npm-package-arg"
import type { JsonRecord } from "#common/json.ts"
import { currentMirror } from "#common/node/npm-mirror.mjs"
import { NpmError, npmError } from "#server/config/npm/manifest.ts"
import { Path } from "#server/runtime/global.ts"

/**
 * The ".npmrc" of a project can't override these, because it may be untrusted. They also apply to indirect
 * dependencies.
 */
const safeguards = {
  ignoreScripts: true,
  allowGit: "none",
  allowRemote: "none",
  allowFile: "none",
  allowDirectory: "none",
  global: false,
  dryRun: false,
  packageLockOnly: false,
  binLinks: true,
  audit: false
}

/** By default, npm would retry an unreachable registry for more than a minute, while a folder waits to open. */
const retry = { retries: 2, minTimeout: 500, maxTimeout: 2000 }

/**
 * Installs the dependencies of a folder's manifest and the added packages. If this fails, "node_modules" stays
 * unchanged.
 */
export const installPackages = Effect.fnUntraced(function* (directory: string, add: readonly string[]) {
  const options = { ...(yield* loadSettings(directory)), ...safeguards, retry, path: directory }
  yield* Effect.tryPromise({
    try: async () => {
      const { default: Arborist } = await import("@npmcli/arborist")
      await new Arborist(options).reify({ ...options, add, save: false })
    },
    catch: npmError
  })
})

/** Loads npm's settings for a folder: registries, credentials, proxies. */
const loadSettings = (directory: string): Effect.Effect<JsonRecord> =>
  Effect.tryPromise(async () => {
    const { default: Config } = await import("@npmcli/config")
    const { default: table } = await import("@npmcli/config/lib/definitions/index.js")
    const { definitions, flatten, nerfDarts, shorthands } = table
    const config = new Config({
      definitions,
      flatten,
      nerfDarts,
      shorthands,
      // npm looks for its built-in settings here; the server has none.
      npmPath: Path.cache,
      cwd: directory,
      env: { ...process.env },
      argv: [],
      execPath: process.execPath,
      platform: process.platform,
      warn: false
    })
    await config.load()
    return { ...config.flat, registry: currentMirror(String(config.flat["registry"])) }
  }).pipe(Effect.catch((error) => Effect.as(Effect.logWarning("npm settings can't be read", error.cause), {})))

/** The address of the registry for a folder, with a trailing slash. */
export const registryOf = (directory: string) =>
  Effect.map(loadSettings(directory), ({ registry }) => `${String(registry).replace(/\/*$/, "")}/`)

interface Specifier {
  /** The name of the package, or the whole text if it contains none. */
  readonly pkg: string
  /** "latest" if none is given, or "" if the text names no package. */
  readonly version: string
}

export const parseSpecifier = (text: string) =>
  Effect.map(parse(text), (parsed): Specifier => {
    const namedPackage = parsed?.type === "alias" && !parsed.name ? (parsed as AliasResult).subSpec : parsed
    if (!namedPackage?.name) return { pkg: text, version: "" }
    const isUnversioned =
      namedPackage === parsed ? text === namedPackage.name : ["", "*"].includes(namedPackage.rawSpec)
    return { pkg: namedPackage.name, version: isUnversioned ? "latest" : namedPackage.rawSpec }
  })

/** Returns the name of a package and its specifier for npm. Fails if it isn't a package of the registry. */
export const registrySpecifier = Effect.fnUntraced(function* (text: string) {
  const parsed = yield* parse(text)
  const { pkg, version } = yield* parseSpecifier(text)
  if (!parsed?.registry || version === "") {
    return yield* new NpmError({ message: `${text} is no package of the registry` })
  }
  return { name: pkg, spec: `${pkg}@${version}` }
})

const parse = (text: string) =>
  Effect.promise(() => import("npm-package-arg")).pipe(
    Effect.flatMap(({ default: parseArgument }) => Effect.try(() => parseArgument(text))),
    Effect.orElseSucceed(() => undefined)
  )
