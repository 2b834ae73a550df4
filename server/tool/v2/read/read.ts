// The tool that reads a file or lists a folder.

import { basename, dirname } from "node:path"
import { Effect, Schema, Struct } from "effect"
import { skillFolderRule } from "#server/config/permission/rule.ts"
import { skillFile } from "#server/config/skill/discovery.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { KnownFiles } from "#server/history/known-files.ts"
import { attachedFile } from "#server/history/tool-result.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { ImageV2 } from "#server/project/v2/image.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { isSkillFile } from "#server/tool/external-directory.ts"
import { versionOf } from "#server/tool/file/version.ts"
import { MAX_LINE_LENGTH, severalFilesAdvice } from "#server/tool/read/line-window.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"
import { callOf, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { LocationMutation, type ResolvedTarget } from "#server/tool/v2/file/location-mutation.ts"
import { assertFolders, assertRead } from "#server/tool/v2/file/permission.ts"
import { fileRules } from "#server/tool/v2/file/rules.ts"
import { ToolOutputStore } from "#server/tool/v2/output-store.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { passRefusalToModel } from "#server/tool/v2/permission/refusal.ts"
import { ListPage, MAX_READ_LINES, ReadToolFileSystem, TextPage } from "#server/tool/v2/read/file-system.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { type ToolContextV2, ToolV2 } from "#server/tool/v2/tool.ts"

/**
 * Lets a model read a path after the permissions for it are settled. A call resolves the path,
 * gets approval for a folder outside of the Location where needed and then for reading, and fits
 * the page to the limits of the output store. After that it reads a file or lists a folder. Text
 * that was read is recorded in KnownFiles together with the version of the file. The result has
 * two forms, one for the model and a structured one without the data of media.
 */
const description = `Reads a file or lists a folder.

- Relative paths resolve within the active Location. An absolute path outside of it needs an external_directory approval, except for the file that holds a tool's long output.
- You get up to ${MAX_READ_LINES} lines or entries from the beginning. For others use offset and limit; read large parts rather than many small ones, and use grep to find a passage in a large file.
- Of a long table (CSV, TSV, Excel) you get the first rows; for others use offset. Run a program to count or calculate.
- Lines longer than ${MAX_LINE_LENGTH} characters are cut. Read such a line alone, with limit 1, to get all of it.
- Pictures (PNG, JPEG, GIF, WebP) and PDF files are shown to you if you can take them. Otherwise, and with offset or limit, you get the text of a PDF file. Comments on it are only in the text: to see them, read it with limit 1000.
- Of Word, PowerPoint and Excel files you get the text, with the comments and tracked changes of a Word document. To change such a file, run a program that understands its format.
- The entries of a folder come one a line; those of folders end with a separator.
- ${severalFilesAdvice}`

const Positive = Schema.Int.check(Schema.isGreaterThan(0))

/**
 * Offsets and limits of 0 or less are rejected here, so the paging code can subtract 1 from an
 * offset without checking it.
 */
const input = Schema.Struct({
  path: Schema.String.annotate({ description: "Path of the file or folder to read" }),
  offset: Schema.optionalKey(
    Positive.annotate({ description: "The first line or entry to return, counted from 1 (default: 1)" })
  ),
  limit: Schema.optionalKey(
    Positive.annotate({ description: `Maximum lines or entries to return (at most ${MAX_READ_LINES}, the default)` })
  )
})

type Lines = Omit<typeof input.Type, "path">

/**
 * The two maximums come from `pageWithin` and not from the model.
 */
interface Page extends Lines {
  readonly maxLines: number
  readonly maxBytes: number
}

/** The last fields are only for the model. */
const TextWindow = Schema.Struct({
  ...TextPage.fields,
  rest: Schema.optionalKey(Schema.String),
  notes: Schema.Array(Schema.String)
})

/**
 * The two media schemas must differ in `data` alone, because the structured output is made by
 * dropping just that field.
 */
const picture = { type: Schema.Literal("media"), mime: Schema.String, name: Schema.String }
const Media = Schema.Struct(picture)
const MediaWithData = Schema.Struct({ ...picture, data: Schema.String })

export const readTool = LayerNode.makeLocationNode({
  name: "tool/read",
  layer: toolLayer("read", Effect.gen(make)),
  dependencies: [
    FSUtil.node,
    ImageV2.node,
    KnownFiles.node,
    Location.node,
    LocationMutation.node,
    PermissionV2.node,
    ReadToolFileSystem.node,
    SkillV2.node,
    ToolOutputStore.node,
    ToolsV2.node
  ]
})

function* make() {
  const { directory } = yield* Location
  const files = yield* ReadToolFileSystem
  const fs = yield* FSUtil
  const images = yield* ImageV2
  const knownFiles = yield* KnownFiles
  const permission = yield* PermissionV2
  const places = yield* LocationMutation
  const skills = yield* SkillV2
  const store = yield* ToolOutputStore

  // Tells whether the target can be entered without asking. True for a path inside the Location,
  // for saved tool output, and for files that the rules or the folder of a skill admit. False
  // doesn't refuse the call but leads to a request for approval.
  const mayEnter = Effect.fnUntraced(function* (
    { canonical, externalDirectory }: ResolvedTarget,
    context: ToolContextV2
  ) {
    if (externalDirectory === undefined || isSavedOutput(canonical)) return true
    // Only a skill whose file has the standard name opens its folder. For any other file, the
    // folder would just be the place where it happens to lie.
    const folderSkills = (yield* skills.list()).filter(({ location }) => basename(location) === skillFile)
    // Links are resolved so that the rules name the real folders. A rejected promise would be a
    // defect here and not a typed error.
    const folders = yield* Effect.promise(() =>
      Promise.all(folderSkills.map(({ location }) => resolveLinks(dirname(location))))
    )
    // The added rules serve this one check and are not stored.
    const rules = [...(yield* permission.rules(context)), ...folders.map(skillFolderRule)]
    return isSkillFile(rules, externalDirectory.resource, canonical)
  })

  /** Limits the page so that it fits into the tool output together with the notice after it. */
  const pageWithin = Effect.fnUntraced(function* (wanted: Lines) {
    const { maxLines, maxBytes } = yield* store.limits()
    // Two lines are kept free for the blank line and the notice that `toText` appends. A store
    // limit of 100 lines gives 98, and a limit of 1 or 2 still gives 1, so that reading can
    // advance. A limit of 50,000 bytes gives 49,800, and one below 16,384 is raised to that first,
    // which gives 16,184.
    return {
      ...wanted,
      maxLines: Math.min(MAX_READ_LINES, Math.max(maxLines - 2, 1)),
      maxBytes: Math.max(maxBytes, 16_384) - 200
    }
  })

  const readFile = Effect.fnUntraced(function* (
    { canonical, resource }: ResolvedTarget,
    page: Page,
    context: ToolContextV2
  ) {
    // The version is taken before reading, so that a concurrent write counts as a change that the model hasn't seen.
    const version = yield* Effect.provideService(versionOf(canonical), FSUtil, fs)
    const found = yield* files.read(canonical, resource, page)
    if (found.type === "text-page") {
      // `complete` is taken out because it is for KnownFiles only and has no place in the output.
      // The inner `page` is the result and hides the parameter.
      const { complete, ...page } = found
      // The lines of an office document are not those of the file, so the tools that edit text must not expect them.
      if (page.mime === "text/plain") yield* knownFiles.recordRead(callOf(context), canonical, version, complete)
      return page
    }
    const { bytes, mime, name } = found
    // A data URL is the form in which `normalize` takes a picture and gives it back.
    const file = { mime, url: `data:${mime};base64,${Buffer.from(bytes).toString("base64")}`, filename: name }
    // An image that is too large or damaged would make the provider reject this and every later request.
    const fitted = mime.startsWith("image/")
      ? yield* Effect.catchTag(images.normalize(file), "Image.ResizerUnavailableError", () => Effect.succeed(file))
      : file
    // The type is taken from `fitted`, so it matches the data even if the picture was converted.
    // Everything up to the first comma is cut off: "data:image/png;base64,AAAA" leaves "AAAA".
    // Without a resizer the picture is passed on as it was.
    return { type: "media" as const, mime: fitted.mime, name, data: fitted.url.slice(fitted.url.indexOf(",") + 1) }
  })

  return ToolV2.make({
    description,
    input,
    output: Schema.Union([TextWindow, ListPage, MediaWithData]),
    structured: Schema.Union([TextPage, ListPage, Media]),
    // Of the three outputs only media has `data`, so this key tells them apart, here and in
    // `toModelOutput`.
    toStructuredOutput: ({ output }) => ("data" in output ? Struct.omit(output, ["data"]) : output),
    toModelOutput: ({ output }) => {
      // The output already has the shape of a media part, so it can follow the text as it is.
      if ("data" in output) return [{ type: "text", text: attachedFile }, output]
      return [{ type: "text", text: toText(output) }]
    },
    execute: ({ path, ...wanted }, context) =>
      Effect.gen(function* () {
        const target = yield* places.resolve(path)
        const { canonical, resource } = target
        // Approval for the folder comes first and is skipped if `mayEnter` allows it.
        if (!(yield* mayEnter(target, context))) yield* assertFolders({ context, permission }, [target])
        const metadata = { path, ...wanted }
        // Needed for every path, even one in a skill folder or one with saved output.
        yield* assertRead({ context, permission }, [resource], { directory, metadata })

        const page = yield* pageWithin(wanted)
        // The inner generator limits the error handling below to reading and listing. Errors from
        // resolving the path or from the approvals pass it by and reach only the outer pipe.
        return yield* Effect.gen(function* () {
          // Runs after the approvals, so a refused call ends before this check can report on the
          // path.
          if ((yield* files.inspect(canonical)) === "file") return yield* readFile(target, page, context)
          const rules = yield* fileRules(context, permission, directory)
          const { canSeeName } = yield* rules.disclosureIn(canonical)
          // Names that the model may not see are left out before the page is cut. `list` limits a
          // page by entries only and makes no use of `maxBytes`.
          return yield* files.list(canonical, { ...page, accept: canSeeName })
        }).pipe(
          Effect.catchReason(
            "PlatformError",
            "NotFound",
            () => new ToolFailure({ message: `File not found: ${path}` })
          ),
          Effect.mapError((error) => (isRefusal(error) ? new ToolFailure({ message: error.message }) : error))
        )
      }).pipe(passRefusalToModel, withFailureMessage(`Unable to read ${path}`))
  })
}

/**
 * Matches tags such as `ReadTool.BinaryFileError` and `UnreadableDocumentError`. An error with a
 * tag of another form is not turned into a ToolFailure here, so a new refusal needs one of these
 * prefixes.
 */
const isRefusal = ({ _tag }: { readonly _tag: string }) => /^(ReadTool|Image)\.|^UnreadableDocument/.test(_tag)

function toText(output: typeof TextWindow.Type | ListPage) {
  const text =
    "entries" in output
      ? output.entries.map((entry) => entry.path).join("\n") || "The folder is empty."
      : output.content || "The file is empty."
  // A list has neither `rest` nor `notes`, so the empty object makes both defaults apply. A
  // truncated text page brings its own `rest`.
  const { rest = `There is more. Go on with offset ${output.next}.`, notes = [] } = "entries" in output ? {} : output
  // `rest` is used only if the page is truncated, as `next` is missing otherwise. A folder cut
  // after 100 entries ends with a blank line and "(There is more. Go on with offset 101.)".
  return [text, ...[...(output.truncated ? [rest] : []), ...notes].map((note) => `(${note})`)].join("\n\n")
}
