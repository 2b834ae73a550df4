// The writing product's own agent, which writes into the documents that are open in its editor.

import * as z from "zod/mini"
import type { JsonRecord } from "#common/json.ts"
import { filesToRead, openFile } from "#desktop/plugin/tool/file.ts"
import { stepsOf } from "#desktop/plugin/tool/progress.ts"
import { tool, type ToolScope, toWrite } from "#desktop/plugin/tool/tool.ts"

/**
 * Ends the descriptions of both tools, so the model reads the same rules on targets, costs and
 * repeating for each.
 */
const TARGET = `document_id: the Lambrek document. For a LaTeX project instead editor_type "latex" and project_id. conversation_id: from an earlier answer, to go on with its work.
It costs the user coins. Never repeat a task whose outcome is unconfirmed or "submitted": quorvel_action writing.tasks tells how it ended. What counts as pending_actions waits for the user's review.`

/**
 * Spread into the arguments of both tools. No id is required here, since the need for a document
 * or a project is checked in `run`.
 */
const target = {
  prompt: z.string().check(z.regex(/\S/), z.maxLength(20_000)),
  document_id: z.optional(z.guid()),
  editor_type: z.optional(z.literal("latex")),
  project_id: z.optional(z.guid()),
  conversation_id: z.optional(z.guid())
}

/**
 * Feeds both the enum and the description. `run` compares with "slides" as a plain string, so
 * renaming that entry needs a change there that the compiler won't ask for.
 */
const TASK_TYPES = [
  "lit_review",
  "revision",
  "referee_report",
  "idea_generation",
  "format_assistant",
  "slides"
] as const

/**
 * The common shape that both tools pass to `run`. Fields that a tool doesn't offer stay undefined.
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
  ask: (task) => toWrite("metered:writing.agent", aboutTask(task)),
  call: (task, scope) => run(scope, task)
})

export const writingImage = tool({
  description: `Gives the Lambrek agent local pictures (PNG, JPEG, WebP or GIF, up to 15 MB) with a task, such as to insert one after a certain paragraph.
${TARGET}`,
  args: { ...target, paths: z.array(z.string()).check(z.minLength(1), z.maxLength(10)) },
  // `paths` is split off because it isn't part of a `Task`, and added again so that the request
  // names the files.
  ask: ({ paths, ...task }) => toWrite("metered:writing.image", { paths, ...aboutTask(task) }),
  async call({ paths, ...task }, scope) {
    const files = await filesToRead(scope, paths, /\.(png|jpe?g|webp|gif)$/i)
    // `Promise.all` keeps the order of the paths, so the agent gets the pictures in the order in
    // which they were named.
    return run(scope, task, await Promise.all(files.map(openFile)))
  }
})

async function run(scope: ToolScope, task: Task, images: readonly File[] = []) {
  const { client, options } = scope
  const { task_type: taskType, document_id: documentID } = task
  // Stops a task without a target before the agent is started.
  if (!documentID && !task.project_id) throw new Error("请给出 document_id，或 LaTeX 项目的 project_id")
  // The backend saves the changes of a deck that is there by itself.
  const persistDeckActions =
    documentID !== undefined &&
    taskType !== "slides" &&
    (await client.writingDocument(documentID, options))["doc_type"] === "deck"
  // Renames the arguments for the client. `persistDeckActions` is true only for a document whose
  // type is "deck" and a task other than "slides"; the document is read only if the id and task
  // type leave that open.
  const order = {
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
  const showStep = stepsOf(scope)
  // Each progress event adds its label to the visible steps, while the returned promise gives the
  // agent's answer.
  return client.writingAgent(order, ({ label }) => showStep(label), options)
}

/**
 * Selects the metadata of the permission request: the prompt, the target and the kind of task.
 */
const aboutTask = ({ prompt, document_id, project_id, task_type }: Task): JsonRecord => ({
  prompt,
  document_id,
  project_id,
  task_type
})
