// Finds the folder to run a language server in, by marker files such as "Cargo.toml".

import { dirname, join, relative } from "node:path"
import { Effect } from "effect"
import { firstOf, type Folders, type RootFinder } from "#server/lsp/catalog/definition.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"

type Markers = readonly string[]

export const instanceRoot: RootFinder = (_, { directory }) => Effect.succeed(directory)

/** Searches upwards, nearest first. Stops at the open folder, or at the worktree for files outside of it. */
const markersAbove = (file: string, targets: Markers, { directory, worktree }: Folders) =>
  FSUtil.use((fs) => fs.up({ targets, start: dirname(file), stop: contains(directory, file) ? directory : worktree }))

const makeRootFinder =
  (fallback: RootFinder) =>
  (include: Markers, exclude: Markers = []): RootFinder =>
    Effect.fnUntraced(function* (file, instance) {
      if ((yield* markersAbove(file, exclude, instance)).length > 0) return undefined
      const [marker] = yield* markersAbove(file, include, instance)
      return marker === undefined ? yield* fallback(file, instance) : dirname(marker)
    })

/**
 * Returns the nearest folder that contains an `include` file, or the open folder if there is none. Returns undefined if
 * an `exclude` file is found.
 */
export const NearestRoot = makeRootFinder(instanceRoot)
export const StrictNearestRoot = makeRootFinder(() => Effect.undefined)

const textOf = (path: string) => FSUtil.use((fs) => Effect.orElseSucceed(fs.readFileString(path), () => ""))

/** Returns the Cargo workspace that the file's crate belongs to, which can be above the open folder. */
export const rustRoot: RootFinder = Effect.fnUntraced(function* (file, instance) {
  const crate = (yield* StrictNearestRoot(["Cargo.toml", "Cargo.lock"])(file, instance)) ?? instance.directory
  const manifests = yield* FSUtil.use((fs) => fs.up({ targets: ["Cargo.toml"], start: crate, stop: instance.worktree }))
  for (const manifest of manifests) if ((yield* textOf(manifest)).includes("[workspace]")) return dirname(manifest)
  return crate
})

/** Returns the top Maven project: goes up as long as the parent lists the folder below it as a module. */
const mavenRoot: RootFinder = Effect.fnUntraced(function* (file, instance) {
  const [nearestProject, ...parents] = (yield* markersAbove(file, ["pom.xml"], instance)).map((pom) => dirname(pom))
  if (nearestProject === undefined) return undefined
  let root = nearestProject
  for (const parent of parents) {
    if (!isModuleOf(yield* textOf(join(parent, "pom.xml")), relative(parent, root))) break
    root = parent
  }
  return root
})

function isModuleOf(pom: string, module: string) {
  const normalize = (path: string) => path.replaceAll("\\", "/").replace(/^\.\/|\/$/g, "")
  const blocks = pom.replace(/<!--.*?-->/gs, "").match(/<modules>.*?<\/modules>/gs) ?? []
  return [...blocks.join("").matchAll(/<module>(.*?)<\/module>/gs)].some(
    ([, name]) => normalize(name!.trim()) === normalize(module)
  )
}

const gradle = {
  settings: ["settings.gradle", "settings.gradle.kts"],
  wrapper: ["gradlew", "gradlew.bat"],
  build: ["build.gradle", "build.gradle.kts"]
}
const gradleRoot = firstOf(
  ...[gradle.settings, gradle.wrapper, gradle.build].map((markers) => StrictNearestRoot(markers))
)

export const javaRoot = firstOf(gradleRoot, mavenRoot, StrictNearestRoot([".project", ".classpath"]))
export const kotlinRoot = firstOf(gradleRoot, NearestRoot(["pom.xml"]))
