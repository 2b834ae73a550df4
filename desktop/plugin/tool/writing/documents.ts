// The writing documents of the cloud: the one that is open, new ones, and imported ones.

import * as z from "zod/mini"
import { DOCUMENT_IMPORT_KINDS, documentImportFormats } from "#common/cloud/import.ts"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { recordOf, recordsOf, textOf } from "#desktop/cloud/answer.ts"
import { importRejected, messageOf } from "#desktop/cloud/import/failure.ts"
import { importSelectedWritingFiles } from "#desktop/cloud/import/writing.ts"
import { filesToRead } from "#desktop/plugin/tool/file.ts"
import { tool, toRead, toWrite } from "#desktop/plugin/tool/tool.ts"

/**
 * These formats serve both the pattern below and the description of `writingImport`, so a kind
 * added to the table shows up in both. They enter the pattern unescaped, so a character with a
 * meaning in regular expressions would change what matches.
 */
const IMPORTED = DOCUMENT_IMPORT_KINDS.filter((kind) => kind !== "latex").flatMap((kind) => documentImportFormats[kind])
/**
 * Matches the end of a name, in upper or lower case: if "docx" is among the formats, "Report.DOCX"
 * matches, but "docx" without a dot and "report.docx.bak" don't.
 */
const NAMES = new RegExp(`\\.(${IMPORTED.join("|")})$`, "i")

export const lambrekCurrent = tool({
  description: `Reads the Lambrek document that the user has open beside this conversation: document_id, title, doc_type, and for prose its blocks with their block_id. Change it with quorvel_writing_agent.`,
  args: {},
  ask: () => toRead("lambrek:current"),
  async call(_, { client, context, options }) {
    // The selection of this conversation comes first. The general selection is asked for only if
    // the first answer is null or undefined.
    const id =
      (await client.wordSelection(context.sessionID, undefined, options.userID)) ?? (await client.writingSelection())
    // Having no open document is an ordinary answer and not an error, so the model can read the
    // message and list the documents instead.
    if (!id)
      return {
        selected: false,
        message: "当前对话没有打开Lambrek文稿；可用 quorvel_action 的 writing.documents 查看。"
      }
    const { title, doc_type, project_id, updated_at, content_json } = await client.writingDocument(id, options)
    const known = { selected: true, document_id: id, title, doc_type, project_id, updated_at }
    const { type, content } = recordOf(content_json)
    // Only a "doc" root with an array of content is turned into blocks. Content of any other shape
    // goes back as it is, under `content_json`.
    if (type !== "doc" || !Array.isArray(content)) return { ...known, content_json }
    return { ...known, blocks: recordsOf(content).map(blockOf) }
  }
})

export const lambrekCreate = tool({
  description: `Creates an empty Lambrek document and opens it for the user. doc_type: "prose" (by default), "spreadsheet" or "deck". Then have quorvel_writing_agent write into it. If created is not true, look with quorvel_action writing.documents before you try again.`,
  args: {
    title: z.string().check(z.trim(), z.minLength(1), z.maxLength(200)),
    doc_type: z.optional(z.enum(["prose", "spreadsheet", "deck"]))
  },
  ask: ({ title }) => toWrite("write:writing.document_create", { title }),
  async call({ title, doc_type: docType = "prose" }, { client, context, options }) {
    try {
      const answer = await client.createSessionDocument({ ...options, sessionID: context.sessionID, title, docType })
      // The type in the answer takes precedence. The requested one fills in if the answer names
      // none.
      const { id, project_id, doc_type = docType } = recordOf(recordOf(answer)["document"])
      if (typeof id === "string") return { created: true, document_id: id, project_id, title, doc_type }
      // This error is caught just below, so an answer without an id counts as unconfirmed and not
      // as a failed call.
      throw new Error("新建文稿没有返回编号")
    } catch (error) {
      // A rejection is passed on as an error. After any other failure the document may exist all
      // the same, so the result is `created: false` with the advice to check first, because a
      // blind second try could create a duplicate.
      if (importRejected(error)) throw error
      const message = `新建结果未获确认（${messageOf(error)}）；请先用 writing.documents 核对，不要重复新建`
      return { created: false, title, message }
    }
  }
})

export const writingImport = tool({
  description: `Imports local files as Lambrek documents, one for each file (${IMPORTED.join(", ")}). The local files are not changed. project_id: into this project instead of a new one. For LaTeX use quorvel_latex_import.`,
  args: { paths: z.array(z.string()).check(z.minLength(1), z.maxLength(50)), project_id: z.optional(z.guid()) },
  ask: (request) => toWrite("writing:import", request),
  async call({ paths, project_id }, scope) {
    const { client, context, options } = scope
    // The key `projectID` is left out entirely if no project is given.
    const input = { paths: await filesToRead(scope, paths, NAMES), ...(project_id && { projectID: project_id }) }
    const { abort, metadata } = context
    const result = await importSelectedWritingFiles(client, input, options.userID, { abort, metadata })
    // One imported document is enough for `imported` to be true, even if other files failed.
    return { imported: result.documents.length > 0, ...result }
  }
})

/**
 * Only the top level of the document gets entries. The text of nested nodes is folded into the
 * block that contains them.
 */
const blockOf = (block: JsonRecord) => ({
  block_id: recordOf(block["attrs"])["block_id"],
  type: block["type"],
  text: textIn(block)
})

/**
 * Joins the text of a node depth first and without separators: children with "Hello " and "world"
 * give "Hello world", and two list items "a" and "b" give "ab". A node with text of its own isn't
 * searched further, and anything that isn't a record counts as empty.
 */
function textIn(node: unknown): string {
  if (!isRecord(node)) return ""
  const { text, content } = node
  return textOf(text) ?? (Array.isArray(content) ? content.map(textIn).join("") : "")
}
