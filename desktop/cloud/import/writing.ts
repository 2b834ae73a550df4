// Creates writing documents from local files, all in one project. It stops when it doesn't know whether a document was
// created, so that the user doesn't import it twice.

import { readFile, stat } from "node:fs/promises"
import { basename, extname, parse } from "node:path"
import { documentImportKind } from "#common/cloud/import.ts"
import { isUUID, optionalText, recordOf, textOf } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { type ImportContext, reportProgress } from "#desktop/cloud/import/context.ts"
import { explainRefusal, importRejected, messageOf, UnconfirmedError } from "#desktop/cloud/import/failure.ts"
import { UPLOAD_TIMEOUT_MS, uploadBytes } from "#desktop/cloud/import/limits.ts"
import { runInWorker } from "#desktop/cloud/import/worker/run.ts"

/** Returns the request that imports a file into a project. */
type BuildRequest = (projectID: string) => { route: string; payload: unknown }

/**
 * The text names fields of the result that carries it, so it must change together with `failed`,
 * `not_submitted`, `project_id` and `deduplicated`.
 */
const NOTE =
  "每个文件建成一份独立文稿，只保留解析后的内容，不保留原文件。补导 failed 或 not_submitted 时传同一个 project_id，不要重新导入已成功的文件。deduplicated 为 true 表示同一份 PPT 已在这个项目里导入过，返回的是那份已有文稿。"
/**
 * Counted in code points, not in UTF-16 units.
 */
const MAX_NAME_LENGTH = 200

/**
 * Imports the files one after another. Failures of single files don't throw but end up in
 * `failed`. The project is looked up or created only once a first file has been prepared, and
 * later files reuse its id.
 */
export async function importSelectedWritingFiles(
  client: QuorvelClient,
  input: { paths: readonly string[]; projectID?: string },
  userID: string,
  context: ImportContext
) {
  const { abort: signal } = context
  signal.throwIfAborted()
  // Each path tried adds exactly one entry to `documents` or `failed`. The slice for
  // `not_submitted` relies on that and on this order.
  const paths = [...new Set(input.paths)]
  const documents: ReturnType<typeof receiptOf>[] = []
  const failed: { path: string; error: string; unconfirmed?: boolean }[] = []
  let { projectID } = input
  let createdID: string | undefined

  // Returns "next" if the following file may still be tried, and "stop" if the loop must end.
  async function importFile(path: string): Promise<"next" | "stop"> {
    function fail(error: unknown, outcome: "next" | "stop") {
      const isUnconfirmed = error instanceof UnconfirmedError
      failed.push({
        path,
        error: messageOf(error, messageText("cloud.failedToRead")),
        ...(isUnconfirmed && { unconfirmed: true })
      })
      return outcome
    }
    let buildRequest: BuildRequest
    try {
      // Preparing comes before any request, so an unreadable file neither creates a project nor
      // keeps the other files from being imported.
      buildRequest = await prepareFile(path, signal)
    } catch (error) {
      return fail(error, "next")
    }
    try {
      // Checked again for each file, because the account can change while earlier files upload.
      // Without the right account or a project the remaining files would fail too, so errors here
      // stop the import.
      if ((await client.status()).userID !== userID) throw new Error(messageText("cloud.accountChanged"))
      const name = projectNameOf(path)
      projectID ??= await findEmptyProject(client, name, userID, signal)
      // `createdID` is set only for a project made here, never for one that was passed in or
      // found. Only such a project may be deleted below.
      projectID ??= createdID = await createProject(client, name, userID, signal)
    } catch (error) {
      return fail(error, "stop")
    }
    try {
      const { route, payload } = buildRequest(projectID)
      const answer = await client.request("POST", route, { payload, userID, signal, timeoutMs: UPLOAD_TIMEOUT_MS })
      documents.push(receiptOf(path, answer))
      return "next"
    } catch (error) {
      // A rejection means that no document was created, so the next file can follow. Any other
      // error, including an answer that `receiptOf` can't read, leaves this open and ends the
      // import.
      if (importRejected(error)) return fail(explainRefusal(error), "next")
      return fail(new UnconfirmedError(messageText("cloud.documentUnconfirmed", { reason: messageOf(error) })), "stop")
    }
  }

  for (const [index, path] of paths.entries()) {
    if (signal.aborted) break
    await reportProgress(
      context,
      messageText("cloud.importingFile", { index: index + 1, count: paths.length, name: basename(path) })
    )
    if ((await importFile(path)) === "stop") break
  }
  // With three paths, one imported and the second unconfirmed, this is 2, and `not_submitted`
  // holds only the third.
  const triedCount = documents.length + failed.length
  // An unconfirmed document may exist in the project after all, so the project then doesn't count
  // as empty.
  const isEmpty = documents.length === 0 && !failed.some(({ unconfirmed }) => unconfirmed)
  if (createdID && isEmpty && (await trashProject(client, createdID, userID))) projectID = undefined
  return {
    project_id: projectID,
    document_id: documents[0]?.document_id,
    documents,
    failed,
    ...(signal.aborted && documents.length < paths.length && { stopped: "aborted" as const }),
    not_submitted: paths.slice(triedCount),
    note: NOTE
  }
}

/**
 * Checks and reads the file before the project is known, and returns a function that builds the
 * request once it is. The size is checked before reading, so that a file over the limit never gets
 * into memory.
 */
async function prepareFile(path: string, signal: AbortSignal): Promise<BuildRequest> {
  const kind = documentImportKind(extname(path))
  if (!kind || kind === "latex") throw new Error(messageText("cloud.oddFormat"))
  const status = await stat(path)
  if (!status.isFile() || status.size === 0) throw new Error(messageText("cloud.emptyFile"))
  if (status.size > uploadBytes) throw new Error(messageText("cloud.largeFile"))
  const name = basename(path)
  const bytes = await readFile(path)

  if (kind === "spreadsheet") {
    // Spreadsheets are sent as a converted body, while other kinds are uploaded as the original
    // bytes in a form.
    const body = await runInWorker("convertSheet", { name, bytes }, signal)
    return (project_id) => ({ route: "/writing/documents", payload: { ...body, project_id } })
  }
  return (projectID) => {
    const payload = new FormData()
    payload.set("file", new Blob([bytes]), name)
    payload.set("project_id", projectID)
    return { route: "/writing/documents/upload", payload }
  }
}

/**
 * `Array.from` splits by code points, so the cut can't halve a surrogate pair. A blank name gets
 * the fallback.
 */
const projectNameOf = (firstPath: string) =>
  Array.from(parse(firstPath).name.trim()).slice(0, MAX_NAME_LENGTH).join("") || "导入的文稿"

/** An import whose outcome was unknown may have left an empty project. The next attempt uses it. */
async function findEmptyProject(client: QuorvelClient, name: string, userID: string, signal: AbortSignal) {
  // If the list can't be read, it counts as empty, and the caller creates a new project.
  const projects = await client.writingProjects({ userID, signal }).catch(() => [])
  return projects.find((project) => project.name === name && project.documentCount === 0)?.id
}

async function createProject(client: QuorvelClient, name: string, userID: string, signal: AbortSignal) {
  const answer = await client
    .request("POST", "/writing/projects", { payload: { name }, userID, signal })
    .catch((cause: unknown) => {
      if (importRejected(cause)) throw explainRefusal(cause)
      const reason = messageOf(cause, messageText("cloud.requestFailed"))
      throw new UnconfirmedError(messageText("cloud.projectUnconfirmed", { reason, name }), { cause })
    })
  // Accepts the project both wrapped in `project` and as the answer itself.
  const { id } = recordOf(recordOf(answer)["project"] ?? answer)
  // The request succeeded, so a project may exist even though its id is unusable.
  if (!isUUID(id)) throw new UnconfirmedError(messageText("cloud.projectUnnamed"))
  return id
}

/** Returns true if the project is in the trash. If that fails, the user still sees an empty project. */
const trashProject = (client: QuorvelClient, id: string, userID: string) =>
  client.request("DELETE", `/writing/projects/${id}`, { userID }).then(
    () => true,
    (error: unknown) => {
      console.warn(`The empty project of a refused import stays: ${messageOf(error)}`)
      return false
    }
  )

/**
 * Throws if an id is missing, which the caller reports as an unconfirmed import.
 */
function receiptOf(path: string, answer: unknown) {
  const { document, deduplicated } = recordOf(answer)
  const { id, project_id, title, doc_type } = recordOf(document)
  if (typeof id !== "string" || typeof project_id !== "string") throw new Error(messageText("cloud.documentUnnamed"))
  return {
    path,
    document_id: id,
    project_id,
    title: textOf(title),
    doc_type: optionalText(doc_type) ?? "prose",
    ...(deduplicated === true && { deduplicated })
  }
}
