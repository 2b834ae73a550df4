// Instruction files (AGENTS.md): the user's own, the project's, and those in folders where the agent reads files.

import { dirname, extname, isAbsolute, join } from "node:path"
import { Context, Effect, Layer } from "effect"
import { isWebAddress } from "#common/network/web-address.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { Config } from "#server/config/config.ts"
import { isReadableIn } from "#server/config/markdown/definition.ts"
import { evaluateFile, expand } from "#server/config/permission/rule.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, type Instance, projectRoot } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { fileRoot, ruleNames } from "#server/tool/external-directory.ts"

export interface InstructionFile {
  readonly path: string
  readonly content: string
}

const fileName = "AGENTS.md"

export class Instruction extends Context.Service<
  Instruction,
  {
    /** The texts for the system prompt of an agent with these permission rules. */
    readonly system: (rules: PermissionRuleset) => Effect.Effect<readonly string[]>
    /** The instructions that apply to a file just read and are not in the conversation yet. */
    readonly resolve: (input: {
      readonly file: string
      readonly messageID: string
      readonly messages: readonly StoredMessage[]
    }) => Effect.Effect<readonly InstructionFile[]>
    /** Frees the memory kept for a message. Call it when the message is finished. */
    readonly clear: (messageID: string) => Effect.Effect<void>
  }
>()("@kestrune/Instruction") {
  static readonly layer = Layer.effect(Instruction, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Instruction,
    layer: Instruction.layer,
    dependencies: [Config.node, FSUtil.node]
  })
}

function* make() {
  const config = yield* Config
  const fs = yield* FSUtil
  /** Paths returned so far, by message. A step may read several files of a folder before its first result is stored. */
  const sentPaths = new Map<string, Set<string>>()

  const projectFiles = Effect.fnUntraced(function* (start: string, instance: Instance) {
    if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return []
    const found = yield* fs.up({ targets: [fileName], start, stop: projectRoot(instance) })
    return yield* Effect.filter(found, (path) => Effect.promise(() => isProjectText(path, projectRoot(instance))))
  })

  /** The paths and URLs of the instructions for the system prompt, without those that `mayRead` refuses. */
  const systemSources = Effect.fnUntraced(function* (
    instance: Instance,
    mayRead: (path: string) => Effect.Effect<boolean>
  ) {
    const { instructions = [] } = yield* config.get()
    const namedPaths = yield* Effect.forEach(instructions, (setting) => {
      const path = expand(setting)
      if (isAbsolute(path) || isWebAddress(path)) return Effect.succeed([path])
      return fs.up({ targets: [path], start: instance.directory, stop: projectRoot(instance) })
    })
    const allowedPaths = yield* Effect.filter(namedPaths.flat(), mayRead)
    const project = yield* projectFiles(instance.directory, instance)
    return [...new Set([join(Path.config, fileName), ...project, ...allowedPaths])]
  })

  const downloads = new Map<string, Effect.Effect<string | undefined>>()
  const download = Effect.fnUntraced(function* (address: string) {
    const known = downloads.get(address) ?? (yield* Effect.cachedWithTTL(fetchText(address), "10 minutes"))
    downloads.set(address, known)
    return yield* known
  })

  const read = Effect.fnUntraced(function* (path: string) {
    const content = yield* isWebAddress(path) ? download(path) : undefinedIfUnreadable(path, readInstructions(fs, path))
    return content?.trim() ? [{ path, content }] : []
  })
  const readAll = (paths: readonly string[]) =>
    Effect.map(Effect.forEach(paths, read, { concurrency: 8 }), (files) => files.flat())

  const system = Effect.fn("Instruction.system")(function* (rules: PermissionRuleset) {
    const instance = yield* currentInstance
    const isTrusted = yield* config.isProjectTrusted()
    const sources = yield* systemSources(instance, (path) =>
      isTrusted || isWebAddress(path) ? Effect.succeed(true) : mayReadUnasked(path, rules, instance)
    )
    const files = yield* readAll(sources)
    return files.map(instructionText)
  })

  const resolve: Instruction["Service"]["resolve"] = Effect.fn("Instruction.resolve")(function* (input) {
    const instance = yield* currentInstance
    if (!contains(projectRoot(instance), input.file)) return []
    const alreadySent = sentPaths.get(input.messageID) ?? new Set()
    sentPaths.set(input.messageID, alreadySent)
    const found = yield* projectFiles(dirname(input.file), instance)
    if (found.length === 0) return []
    const known = [
      input.file,
      ...(yield* systemSources(instance, () => Effect.succeed(true))),
      ...loadedPaths(input.messages)
    ]
    const missing = found.filter((path) => !known.includes(path) && !alreadySent.has(path))
    for (const path of missing) alreadySent.add(path)
    return yield* readAll(missing)
  })

  return Instruction.of({
    system,
    resolve,
    clear: (messageID) => Effect.sync(() => sentPaths.delete(messageID))
  })
}

/**
 * Whether a file that the settings name is outside of the project, or the agent may read it without asking. Rules for
 * all files don't count: an agent that may read nothing still follows instructions.
 */
const mayReadUnasked = Effect.fnUntraced(function* (path: string, rules: PermissionRuleset, instance: Instance) {
  const root = projectRoot(instance)
  if (!contains(root, path)) return true
  const rulesForSome = rules.filter(({ pattern, action }) => pattern !== "*" || action === "allow")
  const isAllowed = (name: string) => evaluateFile("read", name, fileRoot(instance), rulesForSome).action === "allow"
  return (yield* isReadableIn(root, path)) && (yield* ruleNames(instance, path)).every(isAllowed)
})

/** Returns undefined if the file does not exist. */
export const readInstructions = (fs: FSUtil["Service"], path: string) =>
  Effect.catchReason(readSettingsText(fs, path), "PlatformError", "NotFound", () => Effect.undefined)

/** These files are read without asking, so a link in a downloaded project must not be able to expose a private key. */
export async function isProjectText(path: string, root: string) {
  const [place, project] = await Promise.all([resolveLinks(path), resolveLinks(root)])
  return contains(project, place) && extname(place).toLowerCase() === ".md"
}

export const instructionText = ({ path, content }: InstructionFile) => `Instructions from: ${path}\n${content}`

const fetchText = (address: string) =>
  Effect.tryPromise({
    try: async (signal) => {
      const response = await fetchWithoutTimeout(address, { signal })
      if (!response.ok) throw new Error(`the server answered ${response.status}`)
      return response.text()
    },
    catch: (error) => error
  }).pipe(Effect.timeout("5 seconds"), (text) => undefinedIfUnreadable(address, text))

/** Logs a text that can't be read and returns undefined, so that the conversation can go on. */
const undefinedIfUnreadable = <A>(source: string, text: Effect.Effect<A, unknown>) =>
  Effect.catch(text, (error) =>
    Effect.as(Effect.logWarning("instructions left out", { source, error: errorMessage(error) }), undefined)
  )

/** The instruction files that came with results of the read tool and have not been compacted away. */
const loadedPaths = (messages: readonly StoredMessage[]) =>
  messages
    .flatMap(({ parts }) => parts)
    .flatMap((part) => {
      if (part.type !== "tool" || part.tool !== "read" || part.state.status !== "completed") return []
      const { loaded } = part.state.metadata
      return part.state.time.compacted === undefined && Array.isArray(loaded) ? loaded : []
    })
