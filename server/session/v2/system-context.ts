// The system context of the second runtime: the working directory, the date, and the "AGENTS.md" files of the project
// and of the settings folder.

import { platform } from "node:os"
import { join } from "node:path"
import { DateTime, Effect, Layer, Schema } from "effect"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { SystemContextRegistry } from "#server/config/v2/context/registry.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { instructionText, isProjectText, readInstructions } from "#server/tool/instruction.ts"

/**
 * Provides no service. Building the layer registers the two sources, and that is its whole effect.
 */
const environmentLayer = Layer.effectDiscard(
  Effect.gen(function* () {
    const registry = yield* SystemContextRegistry
    const { directory, project, vcs } = yield* Location
    // Outside of git, the project's folder is the root of the disk, which is no place to work in.
    const root = vcs === "git" ? project.directory : directory
    // Put together once, when the layer is built, so every load returns the same text. The date
    // below is read anew on each load.
    const block = [
      "<env>",
      `  Working directory: ${directory}`,
      `  Workspace root folder: ${root}`,
      `  Is directory a git repo: ${vcs === "git" ? "yes" : "no"}`,
      `  Platform: ${platform()}`,
      "</env>"
    ].join("\n")

    const environment = SystemContext.make({
      key: "core/environment",
      codec: Schema.String,
      load: Effect.succeed(block),
      baseline: (now) => `Here is some useful information about the environment you are running in:\n${now}`,
      // The previous value is ignored, because the new text repeats the whole block and needs no
      // comparison.
      update: (_, now) => `The environment you are running in is now:\n${now}`
    })
    // The loaded text has no time of day, so it stays equal until the local date changes.
    const date = SystemContext.make({
      key: "core/date",
      codec: Schema.String,
      load: Effect.map(DateTime.now, (now) => DateTime.toDate(now).toDateString()),
      baseline: (today) => `Today's date: ${today}`,
      update: (_, today) => `Today's date is now: ${today}`
    })
    // Both sources are registered as one list under a single key, but keep their own keys inside
    // it.
    yield* registry.register({ key: "core/builtins", load: Effect.succeed([...environment, ...date]) })
  })
)

export const environmentContext = LayerNode.makeLocationNode({
  name: "system-context-builtins",
  layer: environmentLayer,
  dependencies: [Location.node, SystemContextRegistry.node]
})

const fileName = "AGENTS.md"

const Files = Schema.Array(Schema.Struct({ path: Schema.String, content: Schema.String }))
type Files = typeof Files.Type

/**
 * `render` is a constant defined further down. That works because this function is first called
 * when a load runs, long after the module has been evaluated.
 */
const instructionSource = (load: Effect.Effect<Files | typeof SystemContext.unavailable>) =>
  SystemContext.make({
    key: "core/instructions",
    codec: Files,
    load,
    baseline: render,
    // Repeats all files and not only the changed ones, because the text tells the model to drop
    // everything loaded before.
    update: (_, files) => `These instructions replace all previously loaded ambient instructions.\n\n${render(files)}`,
    removed: () => "Previously loaded instructions no longer apply."
  })

const render = (files: Files) => files.map(instructionText).join("\n\n")

const instructionLayer = Layer.effectDiscard(
  Effect.gen(function* () {
    const fs = yield* FSUtil
    const registry = yield* SystemContextRegistry
    const location = yield* Location
    // A path that can't be resolved, such as that of a missing file, is used as it stands.
    const toRealPath = (path: string) => Effect.orElseSucceed(fs.realPath(path), () => path)

    /**
     * Returns undefined if a file has disappeared or became unreadable after it was found. The model then keeps the
     * instructions that it has.
     */
    const observe = Effect.gen(function* () {
      // Both ends are resolved, because a symbolic link in only one of them could make the folder
      // look as if it were outside the project.
      const [start, stop] = yield* Effect.all([toRealPath(location.directory), toRealPath(location.project.directory)])
      // If the folder is outside the project or the flag is set, no project files are searched and
      // only the user's file remains.
      const isRead = !Flag.KESTRUNE_DISABLE_PROJECT_CONFIG && contains(stop, start)
      const all = isRead ? yield* fs.up({ targets: [fileName], start, stop }) : []
      const found = yield* Effect.filter(all, (path) => Effect.promise(() => isProjectText(path, stop)))
      const userFile = yield* toRealPath(join(Path.config, fileName))
      // Resolved paths in a set make sure that a file is read once, even if it is found twice, as
      // when the session works in the settings folder. The user's file is put in first and keeps
      // that place.
      const paths = new Set([userFile, ...(yield* Effect.forEach(found, toRealPath))])
      // Tells two cases apart: a missing file stays in the list with undefined content, while an
      // unsuitable one yields no entry and so never counts as missing.
      const read = (path: string) =>
        Effect.map(readInstructions(fs, path), (content) => [{ path, content }]).pipe(
          // No text, but a pipe, a folder or something very large.
          Effect.catchReason("PlatformError", "BadResource", ({ message }) =>
            Effect.as(Effect.logWarning("instructions left out", { source: path, error: message }), [])
          )
        )
      // Files are read at the same time, but the results keep the order of `paths`, so the text
      // doesn't depend on which read ends first.
      const files = (yield* Effect.forEach(paths, read, { concurrency: "unbounded" })).flat()
      // The user's file was added without a check that it exists, so its absence is normal. A
      // project file was found a moment ago, so its absence makes the whole observation unusable.
      const isMissing = files.some(({ path, content }) => content === undefined && path !== userFile)
      return isMissing
        ? undefined
        : files.flatMap(({ path, content }) => (content === undefined ? [] : [{ path, content }]))
    }).pipe(Effect.withSpan("InstructionContext.observe"))

    // Any failure or defect counts as unavailable too, so an error while reading never looks like
    // a project without instructions.
    const load = Effect.map(
      Effect.catchCause(observe, () => Effect.undefined),
      (files) => {
        if (files === undefined) return instructionSource(Effect.succeed(SystemContext.unavailable))
        // An empty list is a real finding, that there are no instructions, and differs from the
        // unavailable case above.
        return files.length === 0 ? SystemContext.empty : instructionSource(Effect.succeed(files))
      }
    )
    // The effect itself is registered, so the files are searched and read again each time it runs.
    yield* registry.register({ key: "core/instructions", load })
  })
)

export const instructionContext = LayerNode.makeLocationNode({
  name: "instruction-context",
  layer: instructionLayer,
  dependencies: [FSUtil.node, Location.node, SystemContextRegistry.node]
})
