// Uploads a source into a project file by file, never over a file that is there.

import { readFile } from "node:fs/promises"
import type { LatexProject } from "#common/latex/records.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { type ImportContext, reportProgress } from "#desktop/cloud/import/context.ts"
import { messageOf } from "#desktop/cloud/import/failure.ts"
import { uploadOf } from "#desktop/cloud/import/latex/upload.ts"

/**
 * Sends the files one after another and keeps one outcome per file, in the same order. A failed
 * file doesn't end the run unless the import was aborted or refusesAll expects the same error for
 * the files after it. The caller gets the outcomes, their counts and the paths that weren't tried.
 */
type Upload = { path: string } & ({ absolute: string } | { bytes: Uint8Array<ArrayBuffer> })

interface Outcome {
  path: string
  outcome: "created" | "exists" | "failed"
  error?: string
}

const NOTE =
  "exists 表示项目里已有同名文件，未覆盖。failed 的文件先用 latex.files 核对再单独重试；not_submitted 是还没上传的文件，补传时传同一个 project_id，已上传的会显示 exists，不会重复。主文件未改动，需要时用 latex.set_main。"

export async function uploadToProject(
  client: QuorvelClient,
  target: LatexProject,
  files: readonly Upload[],
  account: string,
  context: ImportContext
) {
  const results: Outcome[] = []
  let stopped: "aborted" | "rejected" | undefined
  for (const [index, file] of files.entries()) {
    if (context.abort.aborted) stopped = "aborted"
    if (stopped) break
    const { path } = file
    await reportProgress(context, `正在上传第 ${index + 1}/${files.length} 个文件：${path}`)
    try {
      // Reading waits until it is the file's turn, so files given by path aren't all in memory at
      // once. A file that can't be read counts as failed, like a failed upload.
      const bytes = "bytes" in file ? file.bytes : await readFile(file.absolute)
      // A conflict is "exists" only if the path is really taken, which the upload finds out.
      results.push(await client.uploadLatexFile(target.id, uploadOf(path, bytes), account))
    } catch (error) {
      results.push({ path, outcome: "failed", error: messageOf(error, "上传失败") })
      if (context.abort.aborted) stopped = "aborted"
      else if (refusesAll(error)) stopped = "rejected"
    }
  }

  const count = (wanted: Outcome["outcome"]) => results.filter(({ outcome }) => outcome === wanted).length
  // Every file that was tried has one entry in results, so its length is where the untried files
  // begin. If the account changes during the third of five files, there are three results, stopped
  // is "rejected" and the last two paths are in not_submitted.
  return {
    imported: true as const,
    project_id: target.id,
    title: target.title,
    results,
    summary: { created: count("created"), exists: count("exists"), failed: count("failed") },
    ...(stopped && { stopped }),
    not_submitted: files.slice(results.length).map(({ path }) => path),
    note: NOTE
  }
}

/**
 * Some refusals are recognised by their text, so a change to those messages must be made here too.
 * Otherwise the loop would go on and collect the same failure for each remaining file.
 */
const refusesAll = (error: unknown) =>
  (error instanceof QuorvelError && (error.code === "login" || error.code === "account-changed")) ||
  /账号已切换|没有写入权限|HTTP 403/.test(messageOf(error))
