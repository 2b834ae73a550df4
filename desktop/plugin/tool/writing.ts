// The tools for the writing product: reading the open document, creating and importing documents, and giving tasks to
// the product's own agent, which edits them.

import * as z from "zod/mini"
import { DOCUMENT_IMPORT_KINDS, documentImportFormats } from "#common/cloud/import.ts"
import { isRecord, type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { toolFailure } from "#common/tool/tool-failure.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { importRejected, messageOf } from "#desktop/cloud/import/failure.ts"
import { importSelectedWritingFiles } from "#desktop/cloud/import/writing.ts"
import { filesToRead, openFile } from "#desktop/plugin/tool/file.ts"
import { askToRead, askToWrite, createStepReporter, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

/**
 * LaTeX is left out because it has its own import tool. The list feeds both the file name pattern
 * and the tool's description, so the two can't drift apart.
 */
const IMPORT_EXTENSIONS = DOCUMENT_IMPORT_KINDS.filter((kind) => kind !== "latex").flatMap(
  (kind) => documentImportFormats[kind]
)
/**
 * Matches an extension at the end of a name in upper or lower case. If the list has `docx`, then
 * `Draft.DOCX` matches and `draft.docx.bak` doesn't. The extensions are inserted unescaped, so
 * they must not contain characters with a meaning in patterns.
 */
const IMPORT_FILE_NAME = new RegExp(`\\.(${IMPORT_EXTENSIONS.join("|")})$`, "i")

export const lambrekCurrent = tool({
  description: `Reads the Lambrek document that the user has open beside this conversation: document_id, title, doc_type, and for prose its blocks with their block_id. Change it with quorvel_writing_agent.`,
  args: {},
  ask: () => askToRead("lambrek:current"),
  async call(_, { client, context, options }) {
    // The document chosen for this session comes first. The general selection is requested only if
    // that gives null or undefined.
    const id =
      (await client.wordSelection(context.sessionID, undefined, options.userID)) ?? (await client.writingSelection())
    if (!id)
      return {
        selected: false,
        message: "当前对话没有打开Lambrek文稿；可用 quorvel_action 的 writing.documents 查看。"
      }
    const { title, doc_type, project_id, updated_at, content_json } = await client.writingDocument(id, options)
    const summary = { selected: true, document_id: id, title, doc_type, project_id, updated_at }
    const { type, content } = recordOf(content_json)
    // Only a `doc` root with a list of children can be split into blocks. Other content is
    // returned as it is, so the model still gets it.
    if (type !== "doc" || !Array.isArray(content)) return { ...summary, content_json }
    return { ...summary, blocks: recordsOf(content).map(blockOf) }
  }
})

export const lambrekCreate = tool({
  description: `Creates an empty Lambrek document and opens it for the user. doc_type: "prose" (by default), "spreadsheet" or "deck". Then have quorvel_writing_agent write into it. If created is not true, look with quorvel_action writing.documents before you try again.`,
  args: {
    title: z.string().check(z.trim(), z.minLength(1), z.maxLength(200)),
    doc_type: z.optional(z.enum(["prose", "spreadsheet", "deck"]))
  },
  ask: ({ title }) => askToWrite("write:writing.document_create", { title }),
  async call({ title, doc_type: docType = "prose" }, { client, context, options }) {
    try {
      const answer = await client.createSessionDocument({ ...options, sessionID: context.sessionID, title, docType })
      // The type in the answer wins; the requested one fills in only if the answer has none.
      const { id, project_id, doc_type = docType } = recordOf(recordOf(answer)["document"])
      if (typeof id === "string") return { created: true, document_id: id, project_id, title, doc_type }
      // Thrown inside the `try`, so the catch below handles an answer without an id like a failed
      // request.
      throw new Error("新建文稿没有返回编号")
    } catch (error) {
      // An error that `importRejected` recognizes is passed on as a failure. After any other, the
      // document may exist already, for example if the connection broke after the request was
      // sent. The call then ends normally with `created: false` and tells the model to look first,
      // because a retry could create a second document.
      if (importRejected(error)) throw error
      const message = `新建结果未获确认（${messageOf(error)}）；请先用 writing.documents 核对，不要重复新建`
      return { created: false, title, message }
    }
  }
})

export const writingImport = tool({
  description: `Imports local files as Lambrek documents, one for each file (${IMPORT_EXTENSIONS.join(", ")}). The local files are not changed. project_id: into this project instead of a new one. For LaTeX use quorvel_latex_import.`,
  args: { paths: z.array(z.string()).check(z.minLength(1), z.maxLength(50)), project_id: z.optional(z.guid()) },
  ask: (request) => askToWrite("writing:import", request),
  async call({ paths, project_id }, scope) {
    const { client, context, options } = scope
    const input = {
      paths: await filesToRead(scope, paths, IMPORT_FILE_NAME),
      ...(project_id && { projectID: project_id })
    }
    const { abort, metadata } = context
    const result = await importSelectedWritingFiles(client, input, options.userID, { abort, metadata })
    // True as soon as one document was made: three files that give one document still count as
    // imported. The details are in `result`.
    return { imported: result.documents.length > 0, ...result }
  }
})

const TARGET = `document_id: the Lambrek document. For a LaTeX project instead editor_type "latex" and project_id. conversation_id: from an earlier answer, to go on with its work.
It costs the user coins. Never repeat a task whose outcome is unconfirmed or "submitted": quorvel_action writing.tasks tells how it ended. What counts as pending_actions waits for the user's review.`

/**
 * The arguments that both agent tools share. Both ids are optional because one of them is enough,
 * which `runTask` checks. The pattern refuses a prompt of nothing but white space, without
 * trimming any other.
 */
const target = {
  prompt: z.string().check(z.regex(/\S/), z.maxLength(20_000)),
  document_id: z.optional(z.guid()),
  editor_type: z.optional(z.literal("latex")),
  project_id: z.optional(z.guid()),
  conversation_id: z.optional(z.guid())
}

const TASK_TYPES = [
  "lit_review",
  "revision",
  "referee_report",
  "idea_generation",
  "format_assistant",
  "slides"
] as const

/**
 * Covers the arguments of both agent tools, so that `runTask` can serve them. The image tool has
 * no `task_type` or `requested_pages`, so these stay undefined there.
 */
interface Task {
  prompt: string
  document_id?: string | undefined
  editor_type?: string | undefined
  project_id?: string | undefined
  conversation_id?: string | undefined
  task_type?: string | undefined
  requested_pages?: number | undefined
}

export const writingAgent = tool({
  description: `Gives the Lambrek agent a task: to write, revise or format a document, or to make slides. prompt: the whole task in the user's words, with the passages and block ids that it is about.
task_type: ${TASK_TYPES.join(", ")}. requested_pages: of slides.
${TARGET}`,
  args: {
    ...target,
    task_type: z.optional(z.enum(TASK_TYPES)),
    requested_pages: z.optional(z.int().check(z.minimum(1), z.maximum(60)))
  },
  ask: (task) => askToWrite("metered:writing.agent", taskMetadata(task)),
  call: (task, scope) => runTask(scope, task)
})

export const writingImage = tool({
  description: `Gives the Lambrek agent local pictures (PNG, JPEG, WebP or GIF, up to 15 MB) with a task, such as to insert one after a certain paragraph.
${TARGET}`,
  args: { ...target, paths: z.array(z.string()).check(z.minLength(1), z.maxLength(10)) },
  // Names the pictures beside the task, so the permission request shows which files are meant.
  ask: ({ paths, ...task }) => askToWrite("metered:writing.image", { paths, ...taskMetadata(task) }),
  async call({ paths, ...task }, scope) {
    // All pictures are opened before `runTask` begins. One that can't be opened ends the call
    // before a task has started.
    const files = await filesToRead(scope, paths, /\.(png|jpe?g|webp|gif)$/i)
    return runTask(scope, task, await Promise.all(files.map(openFile)))
  }
})

/**
 * Reduces a top-level block to what a later task needs: its id to name the place, its type and its
 * plain text.
 */
const blockOf = (block: JsonRecord) => ({
  block_id: recordOf(block["attrs"])["block_id"],
  type: block["type"],
  text: textIn(block)
})

/**
 * Walks down the tree and joins the texts in document order. A node with its own text ends the
 * descent; otherwise its children are joined without a separator, so `ab` and `cd` give `abcd`.
 * Anything that isn't a record gives an empty text.
 */
function textIn(node: unknown): string {
  if (!isRecord(node)) return ""
  const { text, content } = node
  return optionalText(text) ?? (Array.isArray(content) ? content.map(textIn).join("") : "")
}

async function runTask(scope: ToolScope, task: Task, images: readonly File[] = []) {
  const { client, options } = scope
  const { task_type: taskType, document_id: documentID } = task
  // The schema can't say that one of two optional ids is required, so this is checked here, before
  // the agent starts and coins are spent.
  if (!documentID && !task.project_id) throw toolFailure("invalid", "请给出 document_id，或 LaTeX 项目的 project_id")
  // The backend saves changes of an existing deck itself.
  const persistDeckActions =
    documentID !== undefined &&
    taskType !== "slides" &&
    (await client.writingDocument(documentID, options))["doc_type"] === "deck"
  // `persistDeckActions` is settled by now. A `revision` of a deck makes it true. A `slides` task,
  // or a LaTeX project without a document id, makes it false without a request, because the
  // conditions before the `await` fail first.
  const taskRequest = {
    prompt: task.prompt,
    taskType,
    documentID,
    editorType: task.editor_type,
    projectID: task.project_id,
    conversationID: task.conversation_id,
    requestedPages: task.requested_pages,
    persistDeckActions,
    images
  }
  const showStep = createStepReporter(scope)
  // The labels only update the progress shown during the call; the agent's final answer is the
  // result.
  return client.writingAgent(taskRequest, ({ label }) => showStep(label), options)
}

/**
 * Picks what the permission request carries about a task. A new field in `Task` doesn't appear
 * there unless it is added here too.
 */
const taskMetadata = ({ prompt, document_id, project_id, task_type }: Task): JsonRecord => ({
  prompt,
  document_id,
  project_id,
  task_type
})
