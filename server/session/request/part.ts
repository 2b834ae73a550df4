// Converts what the user attaches to a prompt into parts that the model can read.

import { fileURLToPath } from "node:url"
import { Cause, Effect } from "effect"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import type { JsonRecord } from "#common/json.ts"
import type { FileRequest, Part, RequestPart } from "#common/records/message.ts"
import { PermissionDeniedError } from "#server/config/permission/error.ts"
import { evaluatePattern } from "#server/config/permission/rule.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { Image } from "#server/project/image.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { isPdf, PDF_MIME } from "#server/runtime/file/media-type.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { decodeDataUrl, documentFormat, isText, makeTextSaver, nameOf } from "#server/session/request/attached-text.ts"
import { formatMcpResourceContent } from "#server/tool/mcp/content.ts"
import { isTable, MAX_TABLE_BYTES } from "#server/tool/read/file-lines.ts"
import { MAX_BYTES } from "#server/tool/read/line-window.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import type { PromptPart } from "#server/tool/task/prompt-ops.ts"
import type { ToolAsk, ToolContext, ToolResult } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

/** The message that is being created, and the rules of the agent that will answer it. */
type Reader = Pick<ToolContext, "sessionID" | "messageID" | "agent" | "rules">
type Resource = Extract<FileRequest["source"], { readonly type: "resource" }>
type Parts = readonly RequestPart[]

export const makePartResolver = Effect.gen(function* () {
  const images = yield* Image
  const mcp = yield* MCP
  const registry = yield* ToolRegistry
  const saveText = yield* makeTextSaver
  const truncate = yield* Truncate

  const resolveUserPart = Effect.fn("SessionPrompt.resolveUserPart")((
    { origin, ...part }: PromptPart,
    reader: Reader
  ): Effect.Effect<Parts> => {
    if (origin === "foreign") return part.type === "file" ? resolveForeign(part, reader) : Effect.succeed([])
    if (part.type === "agent") return Effect.succeed([part, note(subagentInstruction(part.name))])
    if (part.type !== "file") return Effect.succeed([part])
    // A broken attachment must not make the whole prompt fail.
    return withFallback(resolveFile(part, reader), (reason) =>
      Effect.succeed([note(`The attached file ${nameOf(part)} could not be read: ${reason}`), part])
    )
  })

  /**
   * Reads a file that the user mentioned but didn't choose only if the agent may read it without asking. Otherwise the
   * mention stays text, and the agent can ask for the file. So does the mention of a picture that no model accepts,
   * because providers would reject the whole prompt.
   */
  const resolveForeign = (part: FileRequest, reader: Reader) => {
    const parts = readFilePart(part, { ...reader, extra: {}, ask: (request) => requireAllowed(request, reader) })
    return withFallback(
      Effect.flatMap(parts, (parts) => withFittingPictures(images, parts)),
      (reason) => Effect.as(Effect.logInfo("a mentioned file stays text", { name: part.filename, reason }), [])
    )
  }

  const resolveFile = Effect.fnUntraced(function* (part: FileRequest, reader: Reader) {
    if (part.source?.type === "resource") return yield* readResource(part, part.source, reader)
    // The user chose this file, so it is read without asking, wherever it is.
    const fullAccess = { ...reader, rules: [], extra: { bypassCwdCheck: true }, ask: () => Effect.void }
    if (part.url.startsWith("file:")) return yield* readFilePart(part, fullAccess)
    if (!part.url.startsWith("data:"))
      return [note(`The attachment ${nameOf(part)} (${part.url}) cannot be read.`), part]
    if (part.mime === PDF_MIME && !isPdf(decodeDataUrl(part.url)))
      return [note(`The attached file ${nameOf(part)} could not be read: it is damaged, or no PDF file.`), part]
    if (isVisualMedia(part.mime)) return [part]
    const name = nameOf(part)
    if (isText(part.mime)) {
      const bytes = decodeDataUrl(part.url)
      if (bytes.length <= (isTable(name) ? MAX_TABLE_BYTES : MAX_BYTES))
        return [note(`The user attached ${name}:\n\n${decodeAnyEncoding(bytes)}`), part]
    } else if (documentFormat(part) === undefined) {
      return [note(`The user attached ${name} (${part.mime}). Its content cannot be read here.`), part]
    }

    // The model gets the beginning, and can read the rest in a copy.
    const filePath = yield* saveText(part)
    const { output } = yield* execRead({ filePath }, fullAccess)
    return [note(`The user attached ${name}. Its text is saved as ${filePath}:\n\n${output}`), part]
  })

  const readResource = Effect.fnUntraced(function* (
    part: FileRequest,
    { clientName, uri }: Resource,
    { rules }: Reader
  ) {
    const result = yield* mcp.readResource(clientName, uri)
    if (result === undefined) return [note(`Failed to read MCP resource: ${clientName}/${uri}`), part]
    const { text, attachments } = formatMcpResourceContent(clientName, uri, result)
    const { content } = yield* truncate.output(text, {}, { permission: rules })
    return [note(`The user attached ${nameOf(part)} from ${clientName}:\n\n${content}`), ...attachments, part]
  })

  const readFilePart = Effect.fnUntraced(function* (part: FileRequest, access: Access) {
    const args = readArguments(part.url)
    const result = yield* execRead(args, access)
    return [...textOfRead(args, result), ...picturesOf(part, result)]
  })

  const execRead = Effect.fnUntraced(function* (args: JsonRecord, access: Access) {
    const tool = yield* registry.read()
    const abort = yield* Effect.abortSignal
    return yield* tool.execute(args, { ...access, abort, messages: [], metadata: () => Effect.void })
  }, Effect.scoped)

  return resolveUserPart
})

export const withFittingPictures = <P extends RequestPart | Part>(images: Image["Service"], parts: readonly P[]) =>
  Effect.forEach(
    parts,
    (part) =>
      part.type === "file" && part.mime.startsWith("image/")
        ? Effect.catchTag(images.normalize(part as P & FileRequest), "Image.ResizerUnavailableError", () =>
            Effect.succeed(part)
          )
        : Effect.succeed(part),
    { concurrency: 4 }
  )

type Access = Reader & Pick<ToolContext, "extra" | "ask">

const withFallback = <E>(parts: Effect.Effect<Parts, E>, fallback: (reason: string) => Effect.Effect<Parts>) =>
  Effect.catchCause(parts, (cause) =>
    Cause.hasInterruptsOnly(cause) ? Effect.interrupt : fallback(errorMessage(Cause.squash(cause)))
  )

const requireAllowed = Effect.fnUntraced(function* (request: ToolAsk, { rules }: Reader) {
  const { directory: openFolder } = yield* currentInstance
  const refusals = request.patterns
    .map((pattern) => evaluatePattern({ ...request, openFolder }, pattern, rules))
    .filter(({ action }) => action !== "allow")
  if (refusals.length > 0) yield* new PermissionDeniedError({ ruleset: refusals })
})

const subagentInstruction = (agent: string) =>
  `The user wants the agent "${agent}" for this. Write a prompt for it from the message above and its context, and call the task tool with subagent_type "${agent}".`

/** Returns the arguments for the read tool. The address contains the first and last line of a selection. */
export function readArguments(url: string): { filePath: string; offset?: number; limit?: number } {
  const [, address = url, query = ""] = /^(.*?)(?:\?((?:start|end)=.*))?$/s.exec(url) ?? []
  // Some clients don't encode these characters.
  const encodedAddress = address.replace(/%(?![\da-f]{2})|[?#]/gi, encodeURIComponent)
  const filePath = fileURLToPath(encodedAddress)
  const selection = new URLSearchParams(query)
  const [start, end] = ["start", "end"].map((name) => Number.parseInt(selection.get(name) ?? "", 10))
  if (!start || start < 1) return { filePath }
  return { filePath, offset: start, ...(end && end >= start && { limit: end - start + 1 }) }
}

const textOfRead = (args: JsonRecord, { output, attachments }: ToolResult) =>
  attachments?.length
    ? []
    : [note(`Called the read tool with the following input: ${JSON.stringify(args)}`), note(output)]

/** Replaces the address of a local picture by its content. */
function picturesOf(part: FileRequest, { attachments = [] }: ToolResult): readonly RequestPart[] {
  const [picture] = attachments
  return [picture === undefined ? part : { ...part, mime: picture.mime, url: picture.url }]
}

const isVisualMedia = (mime: string) => mime.startsWith("image/") || mime === PDF_MIME
const note = (text: string) => ({ type: "text", text, synthetic: true }) as const
