// Uploads a LaTeX source: file by file into an existing project, or as one archive that becomes a new project.

import { randomUUID } from "node:crypto"
import { openAsBlob } from "node:fs"
import { mkdtemp, readFile, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join, posix } from "node:path"
import { setTimeout } from "node:timers/promises"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { isUUID, optionalText, recordOf } from "#common/json.ts"
import type { LatexProject, LatexUpload } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { type ImportContext, type Report, reportProgress } from "#desktop/cloud/import/context.ts"
import { explainRefusal, importRejected, messageOf, UnconfirmedError } from "#desktop/cloud/import/failure.ts"
import { renamingNotice } from "#desktop/cloud/import/latex/notices.ts"
import type { PreparedSource } from "#desktop/cloud/import/latex/source/source.ts"
import { latexLimits, UPLOAD_TIMEOUT_MS } from "#desktop/cloud/import/limits.ts"
import { runInWorker } from "#desktop/cloud/import/worker/run.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"

/**
 * One file to send: either a path on disk, read just before its upload, or bytes already in
 * memory. The upload loop tells the two apart by whether `bytes` is present.
 */
type Upload = { path: string } & ({ absolute: string } | { bytes: Uint8Array<ArrayBuffer> })

interface Outcome {
  path: string
  outcome: "created" | "exists" | "failed"
  error?: string
}

interface Sending {
  userID: string
  signal: AbortSignal
  /** Undefined if the service doesn't tell how far it is. */
  report: Report | undefined
}

const FORBIDDEN = 403
/** The part of an import's time in which the archive is built. */
const PACKING = 0.3
/**
 * The pause comes before each progress request, so an import that ends within 300 ms is not asked
 * about.
 */
const PROGRESS_INTERVAL_MS = 300
/**
 * This text explains the values of `outcome` and the field `not_submitted` to the agent, so it
 * must change together with them.
 */
const FILES_NOTE =
  "exists 表示项目里已有同名文件，未覆盖。failed 的文件先用 latex.files 核对再单独重试；not_submitted 是还没上传的文件，补传时传同一个 project_id，已上传的会显示 exists，不会重复。主文件未改动，需要时用 latex.set_main。"

interface NewProject {
  prepared: PreparedSource
  /** The name of the folder or archive. The service uses it as the title if none is given. */
  name: string
  title: string | undefined
}

const PROJECT_NOTE =
  "已建立新项目。file_count 为 null 表示回读目录失败，项目本身已建好，不要重新导入。missing_dependencies 非空时编译可能失败，告诉用户缺哪些宏包；为 null 表示服务器没能检查。编译用 latex.compile。"

/** Uploads files into an existing project. It never overwrites a file. */
export async function uploadToProject(
  client: QuorvelClient,
  target: LatexProject,
  files: readonly Upload[],
  account: string,
  context: ImportContext
) {
  // Holds one entry per attempted file, in the order of `files`. Its length is therefore the index
  // of the first file that was not attempted.
  const results: Outcome[] = []
  let stopped: "aborted" | "rejected" | undefined
  for (const [index, file] of files.entries()) {
    // The upload call gets no signal, so an abort during a successful upload takes effect here,
    // before the next file.
    if (context.abort.aborted) stopped = "aborted"
    if (stopped) break
    const { path } = file
    await reportProgress(context, messageText("cloud.uploadingFile", { index: index + 1, count: files.length, path }))
    try {
      // Reading inside the `try` turns an unreadable file into a "failed" entry, and the loop goes
      // on. Files on disk are read one at a time instead of being loaded together.
      const bytes = "bytes" in file ? file.bytes : await readFile(file.absolute)
      // `uploadLatexFile` reports "exists" only after it has checked that the path is really taken.
      results.push(await client.uploadLatexFile(target.id, uploadOf(path, bytes), account))
    } catch (error) {
      // The failed file is recorded before the loop stops, so it counts as attempted. If the
      // second of five files gets status 403, `results` has two entries and `not_submitted` lists
      // the other three.
      results.push({ path, outcome: "failed", error: messageOf(error, messageText("cloud.notUploaded")) })
      if (context.abort.aborted) stopped = "aborted"
      else if (willRefuseAll(error)) stopped = "rejected"
    }
  }

  const count = (wanted: Outcome["outcome"]) => results.filter(({ outcome }) => outcome === wanted).length
  return {
    imported: true as const,
    project_id: target.id,
    title: target.title,
    results,
    summary: { created: count("created"), exists: count("exists"), failed: count("failed") },
    ...(stopped && { stopped }),
    not_submitted: files.slice(results.length).map(({ path }) => path),
    note: FILES_NOTE
  }
}

/**
 * Tells errors that would repeat for the remaining files, such as a lost login, a changed account
 * or status 403, from those that concern one file. Other errors, such as a failed read, let the
 * loop go on.
 */
const willRefuseAll = (error: unknown) =>
  error instanceof QuorvelError &&
  (error.code === "login" || error.code === "account-changed" || error.status === FORBIDDEN)

/**
 * Creates a project from one archive. Once the project exists, errors are only warnings: after a failure, the user
 * would import it again.
 */
export async function createLatexProject(
  client: QuorvelClient,
  project: NewProject,
  userID: string,
  context: ImportContext
) {
  const { abort: signal } = context
  const { bblFiles, main } = project.prepared
  const answer = await postArchive(client, project, userID, context)
  const { id } = answer
  // The steps below address the project by this id. Without a valid one the project may still
  // exist, so the error says that the result is unconfirmed, not that the import failed.
  if (!isUUID(id)) throw new UnconfirmedError(messageText("cloud.latexUnnamed"))

  const warnings = [renamingNotice(answer["renamed_files"])].filter(Boolean)
  // An abort from here on skips the remaining steps but still returns the project, because it
  // exists already.
  for (const { path, bytes } of bblFiles) {
    if (signal.aborted) break
    // Each failure is caught separately and becomes a warning, so one refused file doesn't keep
    // the next ones from being uploaded.
    await client
      .uploadLatexFile(id, uploadOf(path, bytes), userID)
      .catch((error: unknown) =>
        warnings.push(
          messageText("cloud.notAdded", { path, reason: messageOf(error, messageText("cloud.notUploaded")) })
        )
      )
  }

  let mainFile = optionalText(answer["main_file"])
  // The request is needed only if the user's choice differs from what the service picked.
  // `mainFile` changes only on success, so after a failure the result still names the service's
  // choice.
  if (!signal.aborted && main && main !== mainFile)
    await client.ecosystem("latex.set_main", { project_id: id, main_file: main }, { userID, signal }).then(
      () => (mainFile = main),
      (error: unknown) => warnings.push(messageText("cloud.mainNotSet", { main, reason: messageOf(error) }))
    )

  // If listing fails, `file_count` is null. The note explains that to the agent.
  const listed = signal.aborted ? undefined : await client.latexFiles(id, { userID, signal }).catch(() => undefined)
  // Folders are left out of the count. A failed or skipped listing stays undefined and gives a
  // `file_count` of null, while a listing without files gives 0.
  const files = listed?.filter(({ directory }) => !directory).map(({ path }) => path)
  return {
    imported: true as const,
    project_id: id,
    title: optionalText(answer["title"]),
    path: mainFile,
    main_file: mainFile,
    engine: optionalText(answer["engine"]),
    file_count: files?.length ?? null,
    ...(files && { files }),
    missing_dependencies: answer["missing_dependencies"] ?? null,
    ...(warnings.length > 0 && { warnings }),
    note: PROJECT_NOTE
  }
}

async function postArchive(
  client: QuorvelClient,
  { prepared, name, title }: NewProject,
  userID: string,
  context: ImportContext
) {
  const { abort: signal } = context
  const folder = await mkdtemp(join(tmpdir(), "quorvel-import-"))
  try {
    // A chosen archive is used where it lies, outside the temporary folder, so the cleanup below
    // doesn't delete the user's file.
    const archive = prepared.zip ?? join(folder, "latex.zip")
    const { zipBytes } = latexLimits(client)
    const isCompressed = client.backend !== LOCAL_BACKEND
    const request = { files: prepared.files, target: archive, zipBytes, isCompressed }
    // The cloud doesn't say how far it is, and sending takes most of the time there.
    const report = isCompressed ? undefined : context.onProgress
    // The share of the progress bar that packing takes. Half-finished packing reports 0.5 * 0.3 =
    // 0.15, and half-finished sending 0.3 + 0.7 * 0.5 = 0.65. With a ready archive, sending takes
    // the whole range.
    const packing = prepared.zip ? 0 : PACKING
    if (!prepared.zip) await runInWorker("zipLatex", request, signal, (fraction) => report?.(fraction * packing))
    // This check stands between packing and sending because the user could sign out or switch
    // accounts while the archive is built.
    await signedInUser(client, userID, messageText("cloud.notImported"))
    await reportProgress(context, messageText("cloud.uploadingSource"))

    const payload = new FormData()
    // "thesis" becomes "thesis.zip", "Paper.ZIP" stays as it is, and an empty name becomes
    // "latex.zip".
    const fileName = /\.zip$/i.test(name) ? name : `${name || "latex"}.zip`
    // The blob is backed by the file and reads it when it is needed, so the archive must stay in
    // place until the request has ended.
    payload.set("file", await openAsBlob(archive, { type: "application/zip" }), fileName)
    if (title?.trim()) payload.set("title", title.trim())
    const reportSending: Report = (fraction) => report?.(packing + (1 - packing) * fraction)
    // The `await` matters: without it, `finally` would delete the folder while the archive is
    // still being sent.
    return await sendArchive(client, payload, { userID, signal, report: report && reportSending })
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function sendArchive(client: QuorvelClient, payload: FormData, { userID, signal, report }: Sending) {
  const id = randomUUID()
  const end = new AbortController()
  try {
    // Runs beside the upload and isn't awaited. That is possible because `followImport` handles
    // its own failures, and it stops on the user's abort or on `end`, whichever comes first.
    if (report) void followImport(client, id, { userID, signal: AbortSignal.any([signal, end.signal]), report })
    const options = { payload, userID, signal, timeoutMs: UPLOAD_TIMEOUT_MS }
    const route = `/latex/projects/import${report ? `?import_id=${id}` : ""}`
    return recordOf(await client.request("POST", route, options))
  } catch (cause) {
    // Only a clear rejection is reported as a refusal. After anything else, such as a lost
    // connection, the project may exist, so the error leaves that open.
    if (importRejected(cause)) throw explainRefusal(cause)
    throw new UnconfirmedError(messageText("cloud.latexUnconfirmed", { reason: messageOf(cause) }), { cause })
  } finally {
    // Ends the progress requests after success and failure alike; otherwise they would go on until
    // the user's signal aborts.
    end.abort()
  }
}

/** Asks the local services how far the import is until the signal aborts. Never rejects. */
async function followImport(
  client: QuorvelClient,
  id: string,
  { userID, signal, report }: Sending & { report: Report }
) {
  // The timer resolves to `true` after the pause and rejects on abort, which the `catch` turns
  // into `false`, so the loop ends.
  while (await setTimeout(PROGRESS_INTERVAL_MS, true, { signal }).catch(() => false)) {
    const answer = await client.request("GET", `/latex/imports/${id}`, { userID, signal }).catch(() => undefined)
    const { fraction } = recordOf(answer)
    // An answer can arrive after the upload has ended. The check of the signal keeps such a late
    // fraction from being reported.
    if (typeof fraction === "number" && !signal.aborted) report(fraction)
  }
}

/**
 * Project paths use forward slashes on every platform, hence `posix`: "figures/a.png" gets the
 * name "a.png".
 */
const uploadOf = (path: string, bytes: Uint8Array<ArrayBuffer>): LatexUpload => ({
  path,
  name: posix.basename(path),
  mimeType: fileTypeOf(path)?.mime ?? "",
  bytes
})
