// Installs packages of the registry, in the server's own store or in a folder of the user.

import { existsSync } from "node:fs"
import { mkdir, readFile, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Context, Effect, Fiber, FiberSet, Layer } from "effect"
import { move } from "#common/node/file-in-use.ts"
import { installPackages, registrySpecifier } from "#server/config/npm/installer.ts"
import {
  dependenciesIn,
  entrypointOf,
  executableName,
  type NpmError,
  npmError,
  readPackage
} from "#server/config/npm/manifest.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface InstalledPackage {
  readonly directory: string
  /** File URL of the module to import, or undefined if the package has none. */
  readonly entrypoint: string | undefined
}

export class Npm extends Context.Service<
  Npm,
  {
    /** Returns a package of the store. It is downloaded on the first call with this specifier, and never updated. */
    readonly add: (specifier: string) => Effect.Effect<InstalledPackage, NpmError>
    /** Installs the dependencies of the directory's manifest and the added packages. The manifest isn't changed. */
    readonly install: (
      directory: string,
      add?: readonly { readonly name: string; readonly version?: string }[]
    ) => Effect.Effect<void, NpmError>
    /** Returns the path of an executable from a package of the store, or undefined if it isn't available. */
    readonly which: (specifier: string, executable?: string) => Effect.Effect<string | undefined>
  }
>()("@kestrune/Npm") {
  static readonly layer = Layer.effect(Npm, Effect.gen(make))
  static readonly node = LayerNode.make({ service: Npm, layer: Npm.layer })
}

function* make() {
  const fork = yield* FiberSet.makeRuntime<never, void, NpmError>()

  /** npm's installer can't be interrupted, so an install continues and keeps its lock if its caller is interrupted. */
  const withInstallLock = (directory: string, work: Effect.Effect<void, NpmError>) =>
    Effect.suspend(() => Fiber.join(fork(Effect.mapError(Flock.withLock(`npm:${directory}`, work), npmError))))

  const ensureInstalled = Effect.fnUntraced(function* (specifier: string) {
    const { name, spec } = yield* registrySpecifier(specifier)
    const root = join(Path.cache, "packages", `${name.replace(/\W+/g, "-")}-${Hash.fast(spec).slice(0, 12)}`)
    const modules = join(root, "node_modules")
    const directory = join(modules, name)
    const isInstalled = () => existsSync(join(directory, "package.json"))
    const install = Effect.suspend(() => (isInstalled() ? Effect.void : installIntoStore(root, spec)))
    if (!isInstalled()) yield* withInstallLock(root, install)
    return { modules, found: yield* readPackage(directory) }
  })

  return Npm.of({
    add: Effect.fn("Npm.add")(function* (specifier) {
      const { found } = yield* ensureInstalled(specifier)
      return { directory: found.dir, entrypoint: entrypointOf(found) }
    }),
    install: Effect.fn("Npm.install")(function* (directory, add = []) {
      const specs = add.map(({ name, version = "latest" }) => `${name}@${version}`)
      yield* withInstallLock(directory, installDependencies(directory, specs))
    }),
    which: Effect.fn("Npm.which")((specifier, executable) =>
      ensureInstalled(specifier).pipe(
        Effect.map(({ modules, found }) => {
          const name = executableName(found, executable)
          const path = name && join(modules, ".bin", process.platform === "win32" ? `${name}.cmd` : name)
          return path && existsSync(path) ? path : undefined
        }),
        Effect.catch(({ message }) =>
          Effect.as(Effect.logWarning("package unavailable", { package: specifier, error: message }), undefined)
        )
      )
    )
  })
}

/** The package is installed in a temporary folder and then renamed, so that a crash never leaves an incomplete one. */
const installIntoStore = Effect.fnUntraced(function* (root: string, spec: string) {
  const staging = `${root}.partial`
  yield* Effect.logInfo("installing package", { spec })
  yield* accessDisk(async () => {
    await removeFolder(staging)
    await mkdir(staging, { recursive: true })
    await writeFile(join(staging, "package.json"), "{}")
  })
  yield* Effect.tapError(installPackages(staging, [spec]), () => accessDisk(() => removeFolder(staging)))
  yield* accessDisk(() => removeFolder(root).then(() => move(staging, root)))
})

/**
 * A stamp file records what was installed last, so that an unchanged folder needs neither the installer nor the
 * network.
 */
const installDependencies = Effect.fnUntraced(function* (directory: string, specs: readonly string[]) {
  const modules = join(directory, "node_modules")
  const stamp = join(modules, ".installed")
  const sources = yield* Effect.forEach(["package.json", "package-lock.json"], (name) =>
    readText(join(directory, name))
  )
  const newStamp = Hash.fast(JSON.stringify([sources, specs]))
  if ((yield* readText(stamp)) === newStamp) return

  yield* Effect.logInfo("installing dependencies", { directory })
  yield* installPackages(directory, specs)
  yield* accessDisk(async () => {
    await mkdir(modules, { recursive: true })
    // In a repository of the user, these files would appear as changes.
    await writeFile(join(modules, ".gitignore"), "*\n")
    await writeFile(stamp, newStamp)
  })
})

const accessDisk = <A>(work: () => Promise<A>) => Effect.tryPromise({ try: work, catch: npmError })
const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 })
const readText = (path: string) => Effect.promise(() => readFile(path, "utf8").catch(() => undefined))

/**
 * Returns `installDependencies`. If an install fails, this is logged, and it is retried after a minute at the earliest.
 */
export const createConfigDependencyInstaller = Effect.gen(function* () {
  const fs = yield* FSUtil
  const npm = yield* Npm
  const installs = new Map<string, { readonly manifest: string; readonly run: Effect.Effect<void> }>()

  return Effect.fn("Config.installDependencies")(function* (dir: string) {
    const manifest = yield* Effect.orDie(fs.readFileStringSafe(join(dir, "package.json")))
    if (manifest === undefined || dependenciesIn(manifest).length === 0) return
    const previous = installs.get(dir)
    if (previous?.manifest === manifest) return yield* previous.run

    const run = yield* npm.install(dir).pipe(
      Effect.catch(({ message }) => Effect.logWarning("background dependency install failed", { dir, error: message })),
      Effect.cachedWithTTL("60 seconds")
    )
    installs.set(dir, { manifest, run })
    yield* run
  })
})
