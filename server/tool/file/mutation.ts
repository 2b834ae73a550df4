// All tools that change files do it here: they ask first, and then change all of the files or none.

import { relative } from "node:path"
import { Context, Effect, Layer, type PlatformError, Record, Result } from "effect"
import { Event } from "#common/event.ts"
import { type PermissionError } from "#server/config/permission/error.ts"
import { type Diagnostics, report } from "#server/lsp/diagnostic.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { assertExternalDirectoryEffect, landing } from "#server/tool/external-directory.ts"
import { diffOf, type FileChange, type FileContent, type Files, isText } from "#server/tool/file/change.ts"
import { trimDiff } from "#server/tool/file/diff.ts"
import { askToEdit, disclosureIn, refuseDenied } from "#server/tool/file/rules.ts"
import { decode, encode, TextFileError } from "#server/tool/file/text.ts"
import { type ToolContext } from "#server/tool/tool.ts"

/**
 * Works out the changes. It is called a second time when the files have changed while the user was asked: the changes
 * are then made to what is there now, or refused.
 */
type Plan<E> = (files: Files, changedMeanwhile: boolean) => Result.Result<ReadonlyArray<FileChange>, E>

export interface Changed {
  readonly changes: ReadonlyArray<FileChange>
  readonly diagnostics: Diagnostics
  /** What the model is told of them, behind the tool's own words. */
  readonly errors: string
}

/** One holder for each real file of this process, whatever session or folder it comes from. */
const locks = KeyedMutex.makeUnsafe<string>()

export class FileMutation extends Context.Service<
  FileMutation,
  {
    /** `paths` are all that the plan may read or change. */
    readonly change: <E>(
      context: ToolContext,
      paths: ReadonlyArray<string>,
      plan: Plan<E>
    ) => Effect.Effect<Changed, E | PermissionError | TextFileError | PlatformError.PlatformError>
  }
>()("@kestrune/FileMutation") {
  static readonly layer = Layer.effect(FileMutation, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: FileMutation,
    layer: FileMutation.layer,
    dependencies: [FSUtil.node, Formatters.node, LSP.node, EventV2Bridge.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const formatters = yield* Formatters
  const lsp = yield* LSP
  const events = yield* EventV2Bridge

  const change = Effect.fn("FileMutation.change")(function* <E>(
    context: ToolContext,
    paths: ReadonlyArray<string>,
    plan: Plan<E>
  ) {
    for (const path of paths) yield* refuseDenied(context, "edit", path)
    for (const path of paths) yield* assertExternalDirectoryEffect(context, path)
    const places = yield* placesOf(paths)
    // The change under one name would be written over that under the other.
    const twin = paths.find((_, at) => places.indexOf(places[at]!) < at)
    if (twin !== undefined) {
      return yield* new TextFileError({
        message: `${twin} is another name of a file that is changed too. Use one name. Nothing was written.`
      })
    }
    const shown = yield* readAll(paths)
    const proposed = yield* Effect.fromResult(plan(yield* decodeAll(shown), false))
    yield* askToChange(context, proposed)

    const { directory } = yield* currentInstance
    const changes = yield* Effect.gen(function* () {
      // Folders move, and links are changed, while the user is asked.
      const present = yield* placesOf(paths)
      const moved = (yield* fs.isDir(directory)) ? paths.find((_, at) => present[at] !== places[at]) : directory
      if (moved !== undefined) {
        return yield* new TextFileError({
          message: `${moved} was moved or renamed meanwhile. Nothing was written.`
        })
      }
      const stored = yield* readAll(paths)
      const isAsShown = paths.every((path) => sameBytes(shown.get(path)?.bytes, stored.get(path)?.bytes))
      const final = isAsShown ? proposed : yield* Effect.fromResult(plan(yield* decodeAll(stored), true))
      // A stop need not wait for a slow formatter: the files then stay as they were written.
      return yield* Effect.acquireUseRelease(
        store(final, stored),
        () => Effect.forEach(final, format),
        () => Effect.forEach(final, announce)
      )
    }).pipe(holding(places))

    const written = changes.flatMap(({ path, after }) => (after === undefined ? [] : [path]))
    yield* Effect.forEach(written, (path) => lsp.touchFile(path, "document"), { concurrency: "unbounded" })
    const diagnostics = yield* lsp.diagnostics()
    // An error names its file and may quote it.
    const readable = yield* disclosureIn(context, directory)
    const told = Record.filter(
      diagnostics,
      (_, path) => written.includes(path) || readable.content(relative(directory, path))
    )
    return { changes, diagnostics, errors: describeErrors(told, written) }
  })

  const readAll = Effect.fnUntraced(function* (paths: ReadonlyArray<string>) {
    const files = new Map<string, StoredFile>()
    for (const path of paths) {
      const file = yield* readStored(path)
      if (file !== undefined) files.set(path, file)
    }
    return files
  })

  const readStored = Effect.fnUntraced(
    function* (path: string) {
      const { type, mode } = yield* fs.stat(path)
      if (type !== "File") return yield* new TextFileError({ message: `${path} is a folder or a device, not a file.` })
      return { bytes: yield* fs.readFile(path), mode: mode & 0o777 }
    },
    Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined)
  )

  /** Puts all files in place; when one can't be written, those before it get back what they held. */
  const store = Effect.fnUntraced(function* (changes: ReadonlyArray<FileChange>, stored: StoredFiles) {
    const wanted = new Map<string, StoredFile | undefined>()
    for (const { path, movedFrom, after } of changes) {
      if (after === undefined) continue
      const mode = movedFrom === undefined ? undefined : stored.get(movedFrom)?.mode
      const bytes = isText(after) ? yield* encode(after.text, after.format).pipe(naming(path)) : after.bytes
      wanted.set(path, { bytes, mode })
    }
    for (const { path, movedFrom = path } of changes) if (!wanted.has(movedFrom)) wanted.set(movedFrom, undefined)

    const done: Array<string> = []
    for (const [path, file] of wanted) {
      yield* put(path, file).pipe(Effect.tapError(() => Effect.forEach(done, (one) => restore(one, stored.get(one)))))
      done.unshift(path)
    }
  })

  const put = (path: string, file: StoredFile | undefined) =>
    file === undefined
      ? fs.remove(path)
      : fs.writeWithDirs(path, file.bytes, file.mode === undefined ? {} : { mode: file.mode })

  const restore = (path: string, file: StoredFile | undefined) =>
    Effect.catch(put(path, file), (error) =>
      Effect.logError("could not undo a change to a file", { path, error: error.message })
    )

  /** A formatter may drop the byte-order mark that the file is to keep. */
  const format = Effect.fnUntraced(function* (one: FileChange) {
    if (!isText(one.after) || !(yield* formatters.file(one.path))) return one
    const formatted = yield* Effect.flatMap(fs.readFile(one.path), decode)
    const after = { text: formatted.text, format: { ...formatted.format, bom: one.after.format.bom } }
    if (formatted.format.bom !== after.format.bom) {
      yield* fs.writeWithDirs(one.path, yield* encode(after.text, after.format))
    }
    return { ...one, after }
  })

  const announce = Effect.fnUntraced(function* ({ path, movedFrom, before, after }: FileChange) {
    const gone = after === undefined ? path : movedFrom
    if (gone !== undefined) yield* events.publish(Event.FileChanged, { file: gone, event: "unlink" })
    if (after === undefined) return
    yield* events.publish(Event.FileEdited, { file: path })
    const isNew = before === undefined || movedFrom !== undefined
    yield* events.publish(Event.FileChanged, { file: path, event: isNew ? "add" : "change" })
  })

  return FileMutation.of({ change })
}

interface StoredFile {
  readonly bytes: Uint8Array
  readonly mode: number | undefined
}
type StoredFiles = ReadonlyMap<string, StoredFile>

const placesOf = (paths: ReadonlyArray<string>) => Effect.promise(() => Promise.all(paths.map((path) => landing(path))))

const decodeAll = Effect.fnUntraced(function* (stored: StoredFiles) {
  const files = new Map<string, FileContent>()
  for (const [path, { bytes }] of stored) {
    files.set(
      path,
      yield* decode(bytes).pipe(
        naming(path),
        Effect.catch((error) => Effect.succeed({ bytes, error }))
      )
    )
  }
  return files
})

/** A patch may concern several files. */
const naming = (path: string) =>
  Effect.mapError((error: TextFileError) => new TextFileError({ message: `${path}: ${error.message}` }))

const sameBytes = (one: Uint8Array | undefined, other: Uint8Array | undefined) =>
  one === undefined || other === undefined ? one === other : Buffer.compare(one, other) === 0

const askToChange = (context: ToolContext, changes: ReadonlyArray<FileChange>) => {
  const paths = changes.flatMap(({ path, movedFrom }) => (movedFrom === undefined ? [path] : [movedFrom, path]))
  const diff = trimDiff(changes.map((change) => diffOf(change).patch).join(""))
  return askToEdit(context, paths, { filepath: paths.join(", "), diff })
}

const MAX_PROJECT_DIAGNOSTICS_FILES = 5

const describeErrors = (diagnostics: Diagnostics, written: ReadonlyArray<string>) => {
  let text = ""
  let others = 0
  for (const [path, found] of Object.entries(diagnostics)) {
    const block = report(path, found)
    if (block === "") continue
    if (written.includes(path)) text += `\n\nLSP errors detected in this file, please fix:\n${block}`
    else if (others++ < MAX_PROJECT_DIAGNOSTICS_FILES) text += `\n\nLSP errors detected in other files:\n${block}`
  }
  return text
}

/** Everybody takes the locks in the same order, so that two who need the same files can't wait for each other. */
const holding =
  (keys: ReadonlyArray<string>) =>
  <A, E, R>(operation: Effect.Effect<A, E, R>) =>
    keys.toSorted().reduceRight((held, key) => locks.withLock(key)(held), operation)
