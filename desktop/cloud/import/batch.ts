// Imports the files that the user has chosen: writing files into one common project, each LaTeX source into its own.

import { realpath } from "node:fs/promises"
import { basename, extname } from "node:path"
import {
  type DocumentImportBatch,
  documentImportKind,
  type DocumentImportMode,
  type DocumentImportProgress
} from "#common/cloud/import.ts"
import { messageText } from "#common/native/message-text.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { ImportAsk } from "#desktop/cloud/import/context.ts"
import { messageOf, UnconfirmedError } from "#desktop/cloud/import/failure.ts"
import { importSelectedLatexSource } from "#desktop/cloud/import/latex/import.ts"
import { noticesOf } from "#desktop/cloud/import/latex/notices.ts"
import { importSelectedWritingFiles } from "#desktop/cloud/import/writing.ts"

/**
 * Sorts the chosen paths into writing files and LaTeX sources, imports the two groups one after
 * the other and collects what became of them in one DocumentImportBatch. The batch is filled in
 * place by addWriting, which sends its files in a single call, and by addLatex, which runs once
 * for each source. Both turn a failed import into entries of the batch instead of throwing. The
 * LaTeX sources wait for each other, so the user is asked about one source at a time.
 */
interface BatchInput {
  paths: readonly string[]
  mode: DocumentImportMode
  accountID: string
  abort: AbortSignal
  onProgress?: (progress: DocumentImportProgress) => void
}

/**
 * False counts as declined: that source goes to notSubmitted, and the next ones are still tried.
 */
export type ApproveLatex = (name: string, files: string[]) => Promise<boolean>

class ImportDeclined extends Error {
  override readonly message = "导入已取消"
}

/** Imports all files. A file that fails is reported in the result and doesn't stop the others. */
export async function importSelectedDocuments(client: QuorvelClient, input: BatchInput, approveLatex: ApproveLatex) {
  const batch: DocumentImportBatch = { documents: [], issues: [], notSubmitted: [] }
  const writing = new Set<string>()
  const latex = new Set<string>()
  for (const chosen of input.paths) {
    // Resolving links first lets the sets drop a file that was chosen twice, once directly and
    // once through a link. The kind then depends on the extension of the real file, not on that of
    // the link.
    const path = await realpath(chosen).catch(() => undefined)
    const kind = path && (input.mode === "latex-folder" ? "latex" : documentImportKind(extname(path)))
    if (!path || !kind) batch.issues.push({ name: basename(chosen), detail: messageText("cloud.unreadable") })
    else if (kind === "latex") latex.add(path)
    else writing.add(path)
  }

  await addWriting(batch, client, [...writing], input)
  // After an abort, the loop goes on without importing, so that each remaining source is still
  // listed by name.
  for (const source of latex) {
    if (input.abort.aborted) batch.notSubmitted.push(basename(source))
    else await addLatex(batch, client, source, input, approveLatex)
  }
  return batch
}

async function addWriting(batch: DocumentImportBatch, client: QuorvelClient, paths: string[], input: BatchInput) {
  const [first, ...others] = paths.map((path) => basename(path))
  // Without writing files, nothing is sent and no progress is reported.
  if (first === undefined) return
  input.onProgress?.({ name: first })
  try {
    const result = await importSelectedWritingFiles(client, { paths }, input.accountID, { abort: input.abort })
    for (const { document_id: id, title, doc_type: docType } of result.documents)
      batch.documents.push({ kind: "word", id, title, docType })
    for (const { path, error, unconfirmed } of result.failed)
      batch.issues.push({ name: basename(path), detail: error, ...(unconfirmed && { isUnconfirmed: true }) })
    for (const path of result.not_submitted) batch.notSubmitted.push(basename(path))
  } catch (error) {
    // The call failed as a whole, so there are no results per file. The first name carries the
    // message and the others count as not submitted: a, b and c give one issue and two names.
    batch.issues.push({ name: first, detail: messageOf(error) })
    batch.notSubmitted.push(...others)
  }
}

async function addLatex(
  batch: DocumentImportBatch,
  client: QuorvelClient,
  source: string,
  { mode, accountID, abort, onProgress }: BatchInput,
  approve: ApproveLatex
) {
  const name = basename(source)
  const report = (detail: string, isUnconfirmed = false) =>
    void batch.issues.push({ name, detail, ...(isUnconfirmed && { isUnconfirmed }) })
  let percent = 0
  // Passes on whole percents, and only when they rise: 0.101 and 0.109 both give 10, so the second
  // is dropped. Zero is never sent from here, because percent starts there.
  function reportFraction(fraction: number) {
    const next = Math.floor(fraction * 100)
    if (next > percent) onProgress?.({ name, percent: (percent = next) })
  }
  // Throwing is how a refusal gets out of importSelectedLatexSource, which asks before it uploads.
  // In "files" mode, a .tex file that brings two figures lists three files and needs approval,
  // while a ZIP file is listed as one name and doesn't. A folder needs it even with one file.
  async function ask({ metadata: { files } }: ImportAsk) {
    // Choosing a single file already confirms that it may be uploaded.
    if (mode === "files" && files.length <= 1) return
    if (!(await approve(name, files))) throw new ImportDeclined()
  }

  onProgress?.({ name })
  try {
    // Only compiling shows whether a file is really missing, so that is no reason to refuse a source.
    const input = { source, accountID, excludePrivate: true, allowIncomplete: true }
    const result = await importSelectedLatexSource(client, input, {
      abort,
      ask,
      onProgress: reportFraction
    })
    if (!result.imported) return
    // Only the result for a new project has file_count, so this check also narrows the type to the
    // one with path and warnings.
    const { path, warnings } = "file_count" in result ? result : {}
    batch.documents.push({ kind: "latex", id: result.project_id, title: result.title || name, ...(path && { path }) })
    warnings?.forEach((warning) => report(warning))
    for (const notice of noticesOf(result)) report(notice)
  } catch (error) {
    // Nothing was uploaded when the user declined, so this is no issue to report.
    if (error instanceof ImportDeclined) batch.notSubmitted.push(name)
    else report(messageOf(error), error instanceof UnconfirmedError)
  }
}
