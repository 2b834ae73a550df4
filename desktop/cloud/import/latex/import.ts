// Imports a main file, a folder or a ZIP file. Nothing is uploaded before the source is complete and the user has
// agreed.

import { stat } from "node:fs/promises"
import { basename, dirname } from "node:path"
import { isUUID } from "#common/json.ts"
import { isDocument } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { ImportContext } from "#desktop/cloud/import/context.ts"
import type { PreparedSource, SourceRequest, UnmetReferences } from "#desktop/cloud/import/latex/source/source.ts"
import { createLatexProject, uploadToProject } from "#desktop/cloud/import/latex/upload.ts"
import { entryLimit, existingLimit, type LatexLimits, latexLimits } from "#desktop/cloud/import/limits.ts"
import { runInWorker } from "#desktop/cloud/import/worker/run.ts"
import { mayWrite } from "#desktop/cloud/latex/project.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"

/**
 * Checks a source on this computer, gets consent for it and hands it to one of two uploads.
 * sourceRequest settles the kind and the limits, a worker prepares the files from them, and
 * unmetOf picks the references that would break compiling. With a project ID, uploadToProject then
 * adds the files one at a time; without it, createLatexProject sends one archive. The account, the
 * right to write and the consent have to be settled before either upload starts.
 */
interface LatexImport {
  /** An absolute path. */
  source: string
  /** The target project. Without it, a new project is created. */
  projectID?: string | undefined
  title?: string | undefined
  allowIncomplete?: boolean | undefined
  excludePrivate?: boolean
  /** The account for which the import was started. If another one is signed in, the import fails. */
  accountID?: string
}

const INCOMPLETE_NOTE =
  "导入前检查发现编译会缺文件：missing_files 是源码引用了、但导入范围里找不到的文件；outside_references 指向导入目录之外，Lambrek在项目根目录编译，导入后一定找不到。先把这些告诉用户，给两个选择：一是经用户同意把缺的文件放进源码目录、改好 .tex 里的路径后再导入；二是用户确认后传 allow_incomplete=true 照常导入，编译会报错。不要改用上层目录导入。本次没有上传任何文件。"

export async function importSelectedLatexSource(client: QuorvelClient, input: LatexImport, context: ImportContext) {
  const { source, projectID, title, allowIncomplete, accountID } = input
  const { abort: signal } = context
  signal.throwIfAborted()
  const prepared = await runInWorker("prepareLatex", await sourceRequest(input, latexLimits(client)), signal)
  const isLocal = client.backend === LOCAL_BACKEND
  // The local services compile on this computer, where only Linux is taken to tell Fig.png from
  // fig.png. For a cloud, a difference in case counts as a missing file.
  const unmet = unmetOf(prepared, { ignoresCase: isLocal && process.platform !== "linux" })
  // Returned instead of thrown, so that the caller gets the lists of references and can ask the
  // user. This comes before the sign-in check and the question, as neither is needed yet.
  if ((unmet.missing_files || unmet.outside_references) && !allowIncomplete)
    return { imported: false as const, source, ...unmet, note: INCOMPLETE_NOTE }

  // The later requests all name this account, so a switch during the import can be noticed.
  const account = await signedInUser(client, accountID, messageText("cloud.notImported"))
  const target = projectID === undefined ? undefined : await client.latexProject(projectID, { userID: account, signal })
  if (target && !mayWrite(target)) throw new Error(messageText("cloud.readOnlyProject"))

  // For a ZIP file, prepared.files is empty and the .bbl files are copies of what the archive
  // holds. That is why the question below names the archive instead of this list.
  const files = [...prepared.files, ...prepared.bblFiles]
  await context.ask?.({
    permission: "quorvel_write",
    patterns: ["latex:import"],
    always: ["latex:import"],
    metadata: {
      source,
      destination: target
        ? messageText("cloud.latexProject", { title: target.title })
        : messageText("cloud.newLatexProject"),
      files: prepared.zip ? [basename(source)] : files.map(({ path }) => path),
      note: `${isLocal ? "文件留在这台电脑上" : "上传到Lambrek服务器"}；已存在的同名文件不覆盖`
    }
  })
  // The user may take long to answer, and the import can be aborted meanwhile.
  signal.throwIfAborted()

  // A main file gives its folder's name, because many are called main.tex: /work/thesis/main.tex
  // becomes "thesis". Without prepared.main, the source's own name is used, such as "thesis.zip".
  const name = basename(prepared.main ? dirname(source) : source)
  const result = target
    ? await uploadToProject(client, target, files, account, context)
    : await createLatexProject(client, { prepared, name, title }, account, context)
  const { skipped, layout } = prepared
  return { ...result, ...unmet, ...(skipped.length > 0 && { skipped }), ...(layout && { layout_warning: layout }) }
}

/**
 * Rejects what can be judged from the path and the file's status alone, before the worker reads
 * any content.
 */
async function sourceRequest(
  { source, projectID, excludePrivate = false }: LatexImport,
  { zipBytes, totalBytes }: LatexLimits
): Promise<SourceRequest> {
  const status = await stat(source).catch((cause: unknown) => {
    throw new Error(messageText("cloud.sourceGone", { source }), { cause })
  })
  // The extension counts only for regular files: a folder called thesis.zip is still imported as a
  // folder.
  const kindOfFile = isDocument(source) ? "main" : /\.zip$/i.test(source) ? "zip" : undefined
  const kind = status.isDirectory() ? "folder" : status.isFile() ? kindOfFile : undefined
  const isNew = projectID === undefined
  if (!kind) throw new Error(messageText("cloud.noSource"))
  // An archive is posted whole to create a project. The upload into an existing one goes file by
  // file, and prepareZip leaves that list empty.
  if (kind === "zip" && !isNew) throw new Error(messageText("cloud.zipIntoProject"))
  // This is the size of the archive itself. The unpacked size is limited separately by totalBytes.
  if (kind === "zip" && status.size > zipBytes) throw new Error(messageText("cloud.zipLarge"))
  if (!isNew && !isUUID(projectID)) throw new Error("project_id 不合法")
  return { kind, source, limit: isNew ? entryLimit : existingLimit, totalBytes, dropsTopFolder: isNew, excludePrivate }
}

/** `ignoresCase` tells whether the project is compiled where files are found in any letter case. */
function unmetOf({ missing, outside }: PreparedSource, { ignoresCase }: { ignoresCase: boolean }): UnmetReferences {
  // Drops a reference to Fig.png if fig.png is there and case doesn't matter. A file that is
  // absent in any case stays in the list.
  const missingFiles = missing.filter(({ inOtherCase }) => !(inOtherCase && ignoresCase))
  return {
    ...(missingFiles.length > 0 && { missing_files: missingFiles }),
    ...(outside.length > 0 && { outside_references: outside })
  }
}
