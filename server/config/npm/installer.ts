// npm's own installer, held to packages of the registry and to running none of their code.

import { Effect } from "effect"
import type { AliasResult } from "npm-package-arg"
import type { JsonRecord } from "#common/json.ts"
import { NpmError, npmError } from "#server/config/npm/manifest.ts"
import { Path } from "#server/runtime/global.ts"

/** No ".npmrc" can lift these: it may have come with a project. They hold for the dependencies of dependencies too. */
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

/** npm would try a registry that can't be reached for more than a minute, while a folder waits to be opened. */
const retry = { retries: 2, minTimeout: 500, maxTimeout: 2000 }

/** Makes "node_modules" of the directory fit its manifest and the added specifiers, or leaves it as it was. */
export const reify = Effect.fnUntraced(function* (directory: string, add: readonly string[]) {
  const options = { ...(yield* loadSettings(directory)), ...safeguards, retry, path: directory }
  yield* Effect.tryPromise({
    try: async () => {
      const { default: Arborist } = await import("@npmcli/arborist")
      await new Arborist(options).reify({ ...options, add, save: false })
    },
    catch: npmError
  })
})

/** npm's settings as they apply to a directory: registries, their credentials, proxies. */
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
      // Where npm's built-in settings would lie; the server has none.
      npmPath: Path.cache,
      cwd: directory,
      env: { ...process.env },
      argv: [],
      execPath: process.execPath,
      platform: process.platform,
      warn: false
    })
    await config.load()
    return config.flat
  }).pipe(Effect.catch((error) => Effect.as(Effect.logWarning("npm settings can't be read", error.cause), {})))

/** Where npm would look for packages in that directory. Ends with a slash. */
export const registryOf = (directory: string) =>
  Effect.map(loadSettings(directory), ({ registry }) => `${String(registry).replace(/\/*$/, "")}/`)

interface Specifier {
  /** The package's name; the whole text when it names none. */
  readonly pkg: string
  /** "latest" when none is given; empty when the text names no package. */
  readonly version: string
}

export const parseSpecifier = (text: string) =>
  Effect.map(parse(text), (parsed): Specifier => {
    const named = parsed?.type === "alias" && !parsed.name ? (parsed as AliasResult).subSpec : parsed
    if (!named?.name) return { pkg: text, version: "" }
    const isOpen = named === parsed ? text === named.name : ["", "*"].includes(named.rawSpec)
    return { pkg: named.name, version: isOpen ? "latest" : named.rawSpec }
  })

/** The name and the specifier under which a package is installed; fails for anything that is not in the registry. */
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
