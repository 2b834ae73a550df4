// Downloads the skills of an index on the web to the cache.

import { randomUUID } from "node:crypto"
import { join } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import { optional, text, texts } from "#common/records/config/value.ts"
import { download } from "#server/config/download.ts"
import { isSafeRelativePath } from "#server/config/skill/safe-path.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class SkillDiscovery extends Context.Service<
  SkillDiscovery,
  {
    /**
     * Returns the folders of the index's skills, in its order. Errors are logged, and their skills are missing in the
     * result.
     */
    readonly pull: (url: string) => Effect.Effect<readonly string[]>
  }
>()("@kestrune/SkillDiscovery") {
  static readonly layer = Layer.effect(SkillDiscovery, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SkillDiscovery,
    layer: SkillDiscovery.layer,
    dependencies: [FSUtil.node]
  })
}

const IndexSkill = Schema.Struct({ name: text, files: texts, version: optional(text) })
type IndexSkill = typeof IndexSkill.Type
/**
 * One malformed entry, such as one without `files`, fails the decoding of the whole index. An
 * entry that is well formed but unsafe is dropped alone, in `readIndex`.
 */
const Index = Schema.fromJsonString(Schema.Struct({ skills: Schema.Array(IndexSkill) }))

export const skillFile = "SKILL.md"
/**
 * Stored among the skill's files and compared with the version in the index. Skills without a
 * version don't get one.
 */
const versionFile = ".kestrune-version"
// The first turn in a folder waits for its skills.
const indexTimeoutMs = 5000
/**
 * Limits each file's download and also the whole batch in `pull`, so four slow skills share these
 * 30 seconds.
 */
const filesTimeoutMs = 30_000

const folderOf = ({ name }: IndexSkill) => join(Path.cache, "skills", name)

/**
 * Has to be a function declaration: the static `layer` above reads it while the class is being
 * defined, when a `const` would not be initialized yet.
 */
function* make() {
  const fs = yield* FSUtil
  // Created outside of `pull`, so that all calls share it. The key is the skill's name, as is the
  // cache folder, so two indexes that offer the same name also take turns.
  const mutex = KeyedMutex.makeUnsafe<string>()

  const pull = Effect.fn("SkillDiscovery.pull")(function* (url: string) {
    const base = url.endsWith("/") ? url : `${url}/`
    const skills = yield* readIndex(`${base}index.json`)
    // A timeout interrupts the remaining downloads and is logged, after which `pull` goes on with
    // what the cache holds.
    yield* Effect.forEach(skills, (skill) => updateSkill(skill, `${base}${skill.name}/`), { concurrency: 4 }).pipe(
      Effect.timeout(filesTimeoutMs),
      Effect.catch((error) => logFailure("failed to download", { url }, error))
    )
    // Asks the disk and not the downloads, so a skill whose refresh failed is still returned from
    // its earlier copy. If the index itself can't be read, the list is empty and cached skills
    // aren't returned.
    return yield* Effect.filter(skills.map(folderOf), (folder) => fs.existsSafe(join(folder, skillFile)))
  })

  /** The lock prevents concurrent downloads: several folders may be opened at once. */
  const updateSkill = (skill: IndexSkill, address: string) =>
    mutex.withLock(skill.name)(
      Effect.gen(function* () {
        const folder = folderOf(skill)
        const cachedVersion = yield* Effect.orElseSucceed(fs.readFileString(join(folder, versionFile)), () => undefined)
        // Without a version, or with the cached one, existing files are kept and gaps filled. A
        // version that differs, or a cache without a version file, leads to a full replacement.
        if (skill.version === undefined || skill.version === cachedVersion) yield* fetchMissing(skill, address, folder)
        else yield* replaceSkill(skill, skill.version, address, folder)
      })
    )

  /** Downloads missing files, and returns whether all exist now. */
  const fetchMissing = ({ files }: IndexSkill, address: string, folder: string) =>
    Effect.map(
      Effect.forEach(files, (file) => fetchFile(new URL(file, address).href, join(folder, file)), { concurrency: 8 }),
      (outcomes) => outcomes.every(Boolean)
    )

  // Turns failures into `false`, so one broken file doesn't stop the others.
  const fetchFile = (url: string, path: string) =>
    Effect.gen(function* () {
      if (yield* fs.existsSafe(path)) return true
      yield* fs.writeWithDirs(path, yield* download(url, { timeoutMs: filesTimeoutMs }))
      return true
    }).pipe(Effect.catch((error) => Effect.as(logFailure("failed to download", { url }, error), false)))

  /** Replaces a skill with another version atomically, so that the folder never mixes files of both. */
  const replaceSkill = (skill: IndexSkill, version: string, address: string, folder: string) => {
    // A fresh name matters because `fetchFile` accepts files that exist: leftovers in a reused
    // staging folder would pass as the new version.
    const id = randomUUID()
    const staging = `${folder}.tmp-${id}`
    return Effect.gen(function* () {
      if (!(yield* fetchMissing(skill, address, staging))) return
      // Written after all files have arrived and before the swap, so the version becomes visible
      // together with its files.
      yield* fs.writeWithDirs(join(staging, versionFile), version)
      yield* swapFolders(folder, staging, `${folder}.old-${id}`)
    }).pipe(
      Effect.catch((error) => logFailure("failed to refresh skill", { skill: skill.name }, error)),
      Effect.ensuring(removeFolder(staging))
    )
  }

  // Uninterruptible, because the folder doesn't exist between the two renames, and the timeout of
  // `pull` could otherwise strike there.
  const swapFolders = Effect.fnUntraced(function* (folder: string, staging: string, backup: string) {
    if (yield* fs.existsSafe(folder)) yield* fs.rename(folder, backup)
    // If the new folder can't take its place, the old one is moved back and the error still
    // reaches `replaceSkill`. On a first download there is no backup, and the failed move is
    // ignored.
    yield* Effect.tapError(fs.rename(staging, folder), () => Effect.ignore(fs.rename(backup, folder)))
    yield* removeFolder(backup)
  }, Effect.uninterruptible)

  const removeFolder = (folder: string) => Effect.ignore(fs.remove(folder, { recursive: true }))

  return SkillDiscovery.of({ pull })
}

/** Returns the valid entries of an index, without those whose paths leave the cache. */
const readIndex = (url: string) =>
  Effect.gen(function* () {
    yield* Effect.logInfo("fetching index", { url })
    const bytes = yield* download(url, { headers: { accept: "application/json" }, timeoutMs: indexTimeoutMs })
    const { skills } = yield* Schema.decodeEffect(Index)(bytes.toString())
    // The name is checked like the files, since it becomes a folder in the cache: ".." would point
    // at the cache itself.
    return yield* Effect.filter(skills, ({ name, files }) => {
      const skipSkill = (reason: string) => Effect.as(Effect.logWarning(reason, { url, skill: name }), false)
      if (!files.includes(skillFile)) return skipSkill("skill entry missing SKILL.md")
      return [name, ...files].every(isSafeRelativePath)
        ? Effect.succeed(true)
        : skipSkill("skill entry has an unsafe path")
    })
  }).pipe(Effect.catch((error) => Effect.as(logFailure("failed to fetch index", { url }, error), [])))

const logFailure = (message: string, subject: object, error: unknown) =>
  Effect.logError(message, { ...subject, error: errorMessage(error) })
