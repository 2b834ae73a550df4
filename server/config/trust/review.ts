// Finds what a folder's settings would run, allow or send, and checks whether the user has agreed to it.

import { join, relative } from "node:path"
import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import type { FolderTrust } from "#common/records/trust.ts"
import { findFiles, isReadableIn, nameFromPath } from "#server/config/markdown/definition.ts"
import { convertAgentSettings, convertCommandSettings } from "#server/config/markdown/foreign-settings.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { dependenciesIn } from "#server/config/npm/manifest.ts"
import { findInProject, foldersOfProject, isOwnFile, projectFiles, settingsFilesOf } from "#server/config/paths.ts"
import { fileForUpdates } from "#server/config/source/project-file.ts"
import { readConfigFile } from "#server/config/source/source.ts"
import { parseJsonc } from "#server/config/text/jsonc.ts"
import { substitute } from "#server/config/text/placeholder.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import type { OpenFolder } from "#server/config/trust/agreement.ts"
import { fingerprint, type IdentifiedSetting, identifySetting } from "#server/config/trust/identify.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { type WithheldSetting, withhold, withholdText } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { type Instance, projectRoot } from "#server/runtime/instance/instance.ts"

type ProjectFolders = Pick<Instance, "directory" | "worktree">

interface Review {
  readonly folder: OpenFolder
  readonly settings: readonly IdentifiedSetting[]
  /** Those that are only listed beside others, and have no agreement yet. */
  readonly onlyListed: readonly IdentifiedSetting[]
  /** Whether the folder's settings may be applied unchanged. */
  readonly isAgreed: boolean
}

export const reviewFolder = Effect.fn("Trust.reviewFolder")(function* (instance: ProjectFolders) {
  const folder = { directory: instance.directory, root: projectRoot(instance) }
  const isTrusted = Flag.KESTRUNE_PROJECT_TRUST
  if (isTrusted || Flag.KESTRUNE_DISABLE_PROJECT_CONFIG)
    return { folder, settings: [], onlyListed: [], isAgreed: isTrusted }
  const trust = yield* Trust
  const found = yield* Effect.forEach(yield* findHeldSettings(instance), ([source, setting]) =>
    identifySetting(setting, source, folder)
  )
  const isAgreed = yield* trust.review(folder, found)
  const isKnown = yield* trust.settingCheck
  const settings = found.filter(({ isOnlyListed }) => !isOnlyListed)
  const onlyListed = found.filter((setting) => setting.isOnlyListed && !isKnown(setting))
  // If nothing was found, the settings still pass through the filter, in case something was overlooked.
  return { folder, settings, onlyListed, isAgreed: isAgreed && settings.length > 0 } satisfies Review
})

export function toFolderTrust({ folder, ...review }: Review, programs: readonly IdentifiedSetting[]): FolderTrust {
  const held = pendingSettings(review, programs)
  return {
    directory: folder.root,
    held: withoutRepeats(held.map(({ kind, detail, source }) => ({ kind, detail, source }))),
    fingerprint: fingerprint([...review.settings, ...programs, ...review.onlyListed])
  }
}

/** Returns what the user is asked about. */
export function pendingSettings(
  { settings, onlyListed, isAgreed }: Omit<Review, "folder">,
  programs: readonly IdentifiedSetting[]
) {
  const askedSettings = [...(isAgreed ? [] : settings), ...programs.filter(({ isOnlyListed }) => !isOnlyListed)]
  return askedSettings.length === 0
    ? []
    : [...askedSettings, ...onlyListed, ...programs.filter(({ isOnlyListed }) => isOnlyListed)]
}

const withoutRepeats = (held: FolderTrust["held"]) => [
  ...new Map(held.map((setting) => [JSON.stringify(setting), setting])).values()
]

/**
 * Records an agreement for settings that the user has written through the server. If the folder had withheld settings,
 * only the written ones are included, because the others in the file may be untrusted.
 */
export const agreeToOwnSettings = Effect.fnUntraced(function* (
  { folder, settings, isAgreed }: Review,
  path: string,
  written: unknown,
  instance: ProjectFolders
) {
  const trust = yield* Trust
  const wasWaiting = !isAgreed && settings.length > 0
  const held = wasWaiting
    ? withholdText(written).held
    : (yield* findInFile(path, instance)).map(([, setting]) => setting)
  yield* trust.agreeToOwnSettings(
    folder.directory,
    yield* Effect.forEach(held, (setting) => identifySetting(setting, path, folder))
  )
})

type FoundSettings = readonly (readonly [source: string, setting: WithheldSetting])[]

const findHeldSettings = Effect.fnUntraced(function* (instance: ProjectFolders) {
  const trust = yield* Trust
  const root = projectRoot(instance)
  const folders = yield* foldersOfProject(instance)
  const files = [
    ...(yield* projectFiles(instance)),
    ...folders.flatMap(settingsFilesOf),
    yield* fileForUpdates(instance.directory)
  ]
  const found: readonly FoundSettings[] = [
    ...(yield* Effect.forEach(new Set(files.filter((path) => !isOwnFile(path))), (path) => findInFile(path, instance))),
    ...(yield* Effect.forEach(folders, (folder) => findInFolder(folder, root))),
    (yield* trust.findOtherPrograms(root)).map((setting) => [join(root, ".git"), setting])
  ]
  return found.flat()
})

/** Unreadable files are reported when they are loaded. */
const findInFile = Effect.fnUntraced(function* (path: string, instance: ProjectFolders) {
  const written = yield* Effect.orElseSucceed(readConfigFile(path), () => undefined)
  if (written === undefined) return []
  const { text } = yield* Effect.orDie(substitute(written, { path, directory: "", isHeld: true }))
  const { kept, held } = withholdText(parseJsonc(text).value)
  const { instructions } = isRecord(kept) ? kept : {}
  const fileNames = Array.isArray(instructions) ? instructions.filter((name) => typeof name === "string") : []
  const links = yield* findPrivateLinks(yield* findInProject(fileNames, instance), projectRoot(instance))
  return [...held, ...links].map((setting) => [path, setting] as const)
})

/**
 * Finds links to files that are outside of the project or secret. Their content would be sent to a model, and the
 * project's author has chosen them.
 */
const findPrivateLinks = Effect.fnUntraced(function* (paths: readonly string[], root: string) {
  const found = yield* Effect.filter(paths, (path) => Effect.map(isReadableIn(root, path), (isReadable) => !isReadable))
  return found.map((path): WithheldSetting => ({ kind: "file", detail: path, value: path }))
})

const findInFolder = Effect.fnUntraced(function* (folder: string, root: string) {
  const definitions = yield* findFiles(folder, "{agent,agents,mode,modes,command,commands}/**/*.md")
  const skills = yield* findFiles(folder, "{skill,skills}/**/*.md")
  const code = yield* findFiles(folder, "{plugin,plugins,tool,tools}/*.{js,mjs,ts}")
  const found: readonly FoundSettings[] = [
    ...(yield* Effect.forEach(definitions, (path) => findInDefinition(path, folder), { concurrency: 8 })),
    code.map((path) => {
      const kind: WithheldSetting["kind"] = path.startsWith(join(folder, "plugin")) ? "plugin" : "tool"
      return [path, { kind, detail: path, value: path }] as const
    }),
    (yield* findPrivateLinks([...definitions, ...skills], root)).map((setting) => [setting.detail, setting]),
    yield* packagesOf(folder)
  ]
  return found.flat()
})

const findInDefinition = Effect.fnUntraced(function* (path: string, folder: string) {
  const file = yield* Effect.orElseSucceed(readFrontmatterFile(path), () => undefined)
  if (file === undefined) return []
  const name = nameFromPath(relative(folder, path))
  const settings = path.startsWith(join(folder, "command"))
    ? { command: { [name]: { ...convertCommandSettings(file.data), template: file.content } } }
    : { agent: { [name]: convertAgentSettings(file.data) } }
  return withhold(settings).held.map((setting) => [path, setting] as const)
})

const packagesOf = Effect.fnUntraced(function* (folder: string) {
  const fs = yield* FSUtil
  const read = (name: string) => Effect.orElseSucceed(readSettingsText(fs, join(folder, name)), () => undefined)
  const manifest = yield* read("package.json")
  const packages = manifest === undefined ? [] : dependenciesIn(manifest)
  if (packages.length === 0) return []
  // The folder's .npmrc decides from which registry the packages come.
  const value = [manifest, yield* read(".npmrc")]
  return [
    [join(folder, "package.json"), { kind: "package", detail: packages.join(", "), value }]
  ] satisfies FoundSettings
})
