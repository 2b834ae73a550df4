// A new project from one archive. Once it exists, nothing that goes wrong fails the import: she would import it twice.

import { isUUID } from "#common/json.ts"
import { recordOf, textOf } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { type ImportContext, reportProgress } from "#desktop/cloud/import/context.ts"
import { explained, importRejected, messageOf } from "#desktop/cloud/import/failure.ts"
import type { PreparedSource } from "#desktop/cloud/import/latex/source/source.ts"
import { uploadOf } from "#desktop/cloud/import/latex/upload.ts"
import { UPLOAD_TIMEOUT_MS } from "#desktop/cloud/import/limits.ts"
import { inWorker } from "#desktop/cloud/import/worker/run.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"

/**
 * Posts the source as one archive, then completes the project that the service made from it.
 * postArchive can still fail the import, and its error tells whether a project may exist. The
 * steps after it depend on the new ID: the remaining files are added, the main file is set and the
 * files are listed. Their failures become warnings or a null count, and an abort skips the steps
 * that are left but still returns the project.
 */
interface NewProject {
  prepared: PreparedSource
  /** Of the folder or the archive. The service names the project after it unless there is a title. */
  name: string
  title: string | undefined
}

const NOTE =
  "已建立新项目。file_count 为 null 表示回读目录失败，项目本身已建好，不要重新导入。missing_dependencies 非空时编译可能失败，告诉用户缺哪些宏包；为 null 表示服务器没能检查。编译用 latex.compile。"

export async function createLatexProject(
  client: QuorvelClient,
  project: NewProject,
  userID: string,
  context: ImportContext
) {
  const { abort: signal } = context
  const { afterward, main } = project.prepared
  const answer = await postArchive(client, project, userID, context)
  const { id } = answer
  // Without a valid ID, the following steps have nothing to work on. A project may exist all the
  // same, so the message warns against importing again.
  if (!isUUID(id)) throw new Error("导入结果缺少项目编号；请先用 latex.projects 核对，不要重复导入")

  const warnings: string[] = []
  // Goes one by one, and a failure adds a warning without keeping the next file from being tried.
  for (const { path, bytes } of afterward) {
    if (signal.aborted) break
    await client
      .uploadLatexFile(id, uploadOf(path, bytes), userID)
      .catch((error: unknown) => warnings.push(`${path} 补传失败：${messageOf(error, "上传失败")}`))
  }

  let mainFile = textOf(answer["main_file"])
  // The service has made its own choice of main file, so a request is needed only if the prepared
  // one differs. mainFile changes after success, so the result names the service's choice if
  // setting it failed.
  if (!signal.aborted && main && main !== mainFile)
    await client.ecosystem("latex.set_main", { project_id: id, main_file: main }, { userID, signal }).then(
      () => (mainFile = main),
      (error: unknown) => warnings.push(`主文件设为 ${main} 失败：${messageOf(error)}`)
    )

  // The note says what a count of null means.
  const listed = signal.aborted ? undefined : await client.latexFiles(id, { userID, signal }).catch(() => undefined)
  // Stays undefined if listing failed or was skipped, which gives a file_count of null. An empty
  // project would give 0.
  const files = listed?.filter(({ directory }) => !directory).map(({ path }) => path)
  return {
    imported: true as const,
    project_id: id,
    title: textOf(answer["title"]),
    path: mainFile,
    main_file: mainFile,
    engine: textOf(answer["engine"]),
    file_count: files?.length ?? null,
    ...(files && { files }),
    missing_dependencies: answer["missing_dependencies"] ?? null,
    ...(warnings.length > 0 && { warnings }),
    note: NOTE
  }
}

async function postArchive(
  client: QuorvelClient,
  { prepared, name, title }: NewProject,
  userID: string,
  context: ImportContext
) {
  const { abort: signal } = context
  // An archive that the user chose is sent as it is; other sources are packed in a worker first.
  const archive = prepared.zip ?? (await inWorker("zipLatex", prepared.files, signal))
  // Packing can take a while, so the account is checked again right before the upload.
  await signedInUser(client, userID, "账号已切换，未导入")
  await reportProgress(context, "正在上传源码并建立 LaTeX 项目")

  const payload = new FormData()
  // "thesis" becomes "thesis.zip", "thesis.ZIP" stays, and an empty name gives "latex.zip".
  const fileName = /\.zip$/i.test(name) ? name : `${name || "latex"}.zip`
  payload.set("file", new Blob([archive], { type: "application/zip" }), fileName)
  // A blank title is left out, so that the service falls back to the file name.
  if (title?.trim()) payload.set("title", title.trim())
  try {
    const options = { payload, userID, signal, timeoutMs: UPLOAD_TIMEOUT_MS }
    return recordOf(await client.request("POST", "/latex/projects/import", options))
  } catch (cause) {
    // A status such as 413 proves that nothing was created, so the import may be repeated. After
    // 408 or 500 the project may exist, and the error below says to look for it first.
    if (importRejected(cause)) throw explained(cause)
    const advice = "先用 latex.projects 核对是否已建出项目，不要直接重新导入。"
    throw new Error(`LaTeX 导入结果不确定（${messageOf(cause)}）。${advice}`, { cause })
  }
}
