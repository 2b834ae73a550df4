// Changes files for the tools of the second runtime. A write that has begun can't be interrupted.

import { dirname } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema } from "effect"
import { type FileCall, KnownFiles } from "#server/history/known-files.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import type { ToolCallError } from "#server/tool/call-error.ts"
import type { FileChange } from "#server/tool/file/change.ts"
import { type FileChangedError, replaceWhole, type UnreadFileError } from "#server/tool/file/replace-whole.ts"
import { changeFiles, type Plan, withFileLocks } from "#server/tool/file/transaction.ts"
import type { WriteTarget } from "#server/tool/v2/file/location-mutation.ts"

class StaleContentError extends Schema.TaggedError<StaleContentError>()("FileMutation.StaleContentError", {
  path: Schema.String
}) {}

class TargetExistsError extends Schema.TaggedError<TargetExistsError>()("FileMutation.TargetExistsError", {
  path: Schema.String
}) {}

interface MutationResult<Operation> {
  readonly operation: Operation
  /** The real path. */
  readonly target: string
  readonly resource: string
  /**
   * The state before the operation. After `remove`, false means that there was nothing to delete,
   * which is not an error.
   */
  readonly existed: boolean
}

interface Write {
  readonly target: WriteTarget
  readonly content: string | Uint8Array
}

type Mutation<Operation, E = never> = Effect.Effect<MutationResult<Operation>, E | PlatformError.PlatformError>

/**
 * `write`, `create`, `writeIfUnchanged` and `remove` go through `runMutation`, which runs the work
 * under the lock of the real path. Only the work is marked uninterruptible there, not the wait for
 * the lock. `writeTextPreservingBom` and `change` go through `changeFiles` instead. They alone
 * take a permission effect; the other four ask for nothing themselves, so their callers have to do
 * it first.
 */
export class FileMutationV2 extends Context.Service<
  FileMutationV2,
  {
    readonly write: (input: Write) => Mutation<"write">
    /**
     * Replaces a text and keeps its encoding, byte-order mark and line endings. Runs `askPermission` before. Fails if
     * the model doesn't know all of the old text, or if it changed while `askPermission` was running.
     */
    readonly writeTextPreservingBom: <Denied = never>(input: {
      readonly call: FileCall
      readonly target: WriteTarget
      readonly content: string
      readonly askPermission?: Effect.Effect<void, Denied>
    }) => Mutation<"write", Denied | FileChangedError | UnreadFileError | ToolCallError>
    readonly create: (input: Write) => Mutation<"write", TargetExistsError>
    readonly writeIfUnchanged: (
      input: Write & { readonly expected: Uint8Array }
    ) => Mutation<"write", StaleContentError>
    readonly remove: (input: { readonly target: WriteTarget }) => Mutation<"remove">
    /** Changes all files or none, after `askPermission` has succeeded. */
    readonly change: <E, Denied>(input: {
      readonly call: FileCall
      readonly paths: readonly string[]
      readonly plan: Plan<E>
      readonly askPermission: (proposed: readonly FileChange[]) => Effect.Effect<void, Denied>
    }) => Effect.Effect<readonly FileChange[], E | Denied | ToolCallError | PlatformError.PlatformError>
  }
>()("@kestrune/v2/FileMutation") {
  static readonly layer = Layer.effect(FileMutationV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: FileMutationV2,
    layer: FileMutationV2.layer,
    dependencies: [FSUtil.node, KnownFiles.node, Location.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const knownFiles = yield* KnownFiles
  const { directory } = yield* Location

  const change: FileMutationV2["Service"]["change"] = (input) =>
    changeFiles({ ...input, directory, apply: (store) => store }).pipe(
      Effect.provideService(FSUtil, fs),
      Effect.provideService(KnownFiles, knownFiles)
    )

  return FileMutationV2.of({
    // `tap` looks for the file first and keeps that answer as the result. The other way round,
    // `existed` would be true after every successful write.
    write: ({ target, content }) =>
      runMutation(
        target,
        "write",
        Effect.tap(fs.exists(target.canonical), () => fs.writeWithDirs(target.canonical, content))
      ),

    // This is a `change` of one path, so the first entry of the result is the one that counts. Its
    // `before` is undefined if there was no file: writing `new/one` for the first time gives
    // `existed: false`.
    writeTextPreservingBom: ({ call, target: { canonical, resource }, content, askPermission = Effect.void }) =>
      Effect.map(
        change({
          call,
          paths: [canonical],
          plan: replaceWhole(canonical, content),
          askPermission: () => askPermission
        }),
        ([written]) => ({ operation: "write", target: canonical, resource, existed: written?.before !== undefined })
      ),

    create: ({ target, content }) => {
      const path = target.canonical
      const bytes = typeof content === "string" ? Buffer.from(content) : content
      // The flag `wx` makes the file system itself refuse an existing file, so no other process
      // can slip one in between a check and the write. The constant only describes the write,
      // which is why it can run twice below.
      const create = fs.writeFile(path, bytes, { flag: "wx" })
      // Tries without making the folder, and makes it only after `NotFound`. The `AlreadyExists`
      // handler comes last so that it covers the second attempt too: a file may have appeared
      // meanwhile.
      const work = create.pipe(
        Effect.catchReason("PlatformError", "NotFound", () => Effect.andThen(fs.ensureDir(dirname(path)), create)),
        Effect.catchReason("PlatformError", "AlreadyExists", () => new TargetExistsError({ path }))
      )
      return runMutation(target, "write", Effect.as(work, false))
    },

    writeIfUnchanged: ({ target, expected, content }) =>
      runMutation(
        target,
        "write",
        Effect.gen(function* () {
          const path = target.canonical
          // A string becomes UTF-8 here, whatever the encoding of the old file, unlike in
          // `writeTextPreservingBom`.
          const next = typeof content === "string" ? Buffer.from(content) : content
          // A false result means that the content was not the expected one. With "1" on disk, an
          // empty `expected` fails and leaves the "1", while the bytes of "1" let the new content
          // through.
          if (!(yield* fs.replaceUnchanged(path, { expected, next }))) return yield* new StaleContentError({ path })
          return true
        })
      ),

    // Removes even if the file was not found, and that succeeds: a second removal gives `existed:
    // false`.
    remove: ({ target }) =>
      runMutation(
        target,
        "remove",
        Effect.tap(fs.exists(target.canonical), () => fs.remove(target.canonical))
      ),

    change
  })
}

/** `work` returns whether the file existed before. */
const runMutation = <Operation, E>(
  { canonical, resource }: WriteTarget,
  operation: Operation,
  work: Effect.Effect<boolean, E>
): Effect.Effect<MutationResult<Operation>, E> =>
  work.pipe(
    Effect.map((existed) => ({ operation, target: canonical, resource, existed })),
    Effect.uninterruptible,
    withFileLocks([canonical])
  )
