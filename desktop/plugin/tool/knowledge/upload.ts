// Uploads the user's local files, and reports how their parsing has ended.

import { basename } from "node:path"
import * as z from "zod/mini"
import { recordOf, withoutAbsent } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { messageOf } from "#desktop/cloud/import/failure.ts"
import { resourceProgress, uploadNamePattern } from "#desktop/cloud/knowledge/upload.ts"
import { filesToRead, openFile } from "#desktop/plugin/tool/file.ts"
import { askToRead, askToWrite, createStepReporter, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"
import { waitForEnd } from "#desktop/plugin/tool/wait.ts"

/** `upload_progress` accepts no more tasks than this. */
const MAX_FILES = 100
const describePaths = (formats: string) =>
  `paths: ${formats} files, or folders, which stand for all such files in them and in their subfolders. The same file is kept only once. At most ${MAX_FILES} are sent: those in not_submitted need another call. None can be read or searched before it is parsed: quorvel_upload_progress tells when.`
/**
 * UNKNOWN counts as an end too, so that such a task doesn't keep the tool waiting. The comparison
 * is exact, in capitals.
 */
const ENDED_STATUSES = new Set(["SUCCESS", "COMPLETED", "FAILED", "ERROR", "CANCELLED", "UNKNOWN"])

/**
 * The uploads of each conversation whose end the model doesn't know yet. It would otherwise have to repeat their long
 * ids.
 */
const openUploads = new Map<string, Set<string>>()

/** The statuses with which a service refuses a single file. */
const REFUSAL_STATUSES = new Set<number | undefined>([400, 409, 413, 415, 422])

/**
 * This limits the paths as given. A folder counts as one here but may hold more files, so
 * uploadFiles applies the limit again to the files it finds.
 */
const Paths = z.array(z.string().check(z.minLength(1))).check(z.minLength(1), z.maxLength(MAX_FILES))

export function uploadTools({ hasCloud }: { hasCloud: boolean }) {
  const paths = describePaths(hasCloud ? "PDF, DOCX, TXT and MD" : "PDF, Word, PowerPoint, Excel, TXT and MD")
  const upload = tool({
    description: `Uploads the user's local files for reading, without adding them to a knowledge base. Then quorvel_content gives you their text. The read tool does that without an upload.\n${paths}`,
    args: { paths: Paths },
    ask: ({ paths }) => askToWrite("knowledge:upload", { paths }),
    call: ({ paths }, scope) => uploadFiles(scope, paths)
  })
  return {
    // Without a cloud, there is nothing to which a file could be uploaded, and the read tool reads it.
    ...(hasCloud && { upload }),
    knowledge_upload: tool({
      description: `Adds the user's local files to a knowledge base, where they can be searched. kb_id comes from quorvel_knowledge.\n${paths}`,
      args: { paths: Paths, kb_id: z.string().check(z.minLength(1)) },
      ask: ({ paths, kb_id }) => askToWrite(hasCloud ? "knowledge:upload" : "knowledge:add", { paths, kb_id }),
      call: ({ paths, kb_id }, scope) => uploadFiles(scope, paths, kb_id)
    })
  }
}

export const uploadProgress = tool({
  description: `Tells how the parsing of uploaded files has ended, and waits for it up to half a minute. Tell the user the message of each file that has one: a FAILED file can't be searched at all, another one not in all its pages. If ended is false, call it again. task_ids: by default all uploads of this conversation whose end you don't know yet.`,
  args: { task_ids: z.optional(z.array(z.string()).check(z.minLength(1), z.maxLength(MAX_FILES))) },
  ask: () => askToRead("knowledge:list"),
  async call({ task_ids }, { client, context, options, publish }) {
    // The empty set is only a stand-by for reading and isn't stored; uploadFiles creates the
    // lasting one.
    const openIDs = openUploads.get(context.sessionID) ?? new Set()
    // A Set keeps the order of insertion, so the oldest open uploads come first.
    const ids = task_ids ?? [...openIDs].slice(0, MAX_FILES)
    if (ids.length === 0) throw new Error(messageText("cloud.noOpenUploads"))
    const read = async () => resourceProgress(await client.progress(ids, options), ids)
    const hasEnded = (items: Awaited<ReturnType<typeof read>>) =>
      items.every(({ status }) => ENDED_STATUSES.has(status))
    const items = await waitForEnd(read, hasEnded, options.signal)
    // Forgets the ended uploads, also when their ids were given explicitly. This must come before
    // ended is worked out below, which looks at what is left.
    for (const { id, status } of items) if (ENDED_STATUSES.has(status)) openIDs.delete(id)
    // The published items keep their ids, while the answer to the model leaves them out.
    publish({ uploads: items })
    // The wait can run out, so the statuses are checked again. With 130 open uploads, the first
    // 100 may all have ended, but 30 remain and ended is false, which makes the model call again.
    // With explicit task_ids only those count.
    return {
      ended: hasEnded(items) && (task_ids !== undefined || openIDs.size === 0),
      items: items.map(({ name, status, progress, message }) => ({ name, status, progress, message })),
      total: items.length
    }
  }
})

/** Uploads the files one by one, so that a refused file doesn't stop the others. */
async function uploadFiles(scope: ToolScope, inputPaths: readonly string[], kb_id?: string) {
  const { client, context, options } = scope
  const namePattern = uploadNamePattern(client)
  const paths = await filesToRead(scope, inputPaths, namePattern, { recursive: true })
  if (paths.length === 0) throw new Error("文件夹里没有可以加入的文件")
  const showStep = createStepReporter(scope)
  const items: { name: string; task_id?: string; error?: string }[] = []
  const openIDs = openUploads.get(context.sessionID) ?? new Set()
  // Stored before the first upload, so that the ids gathered so far are kept even if the call is
  // cancelled halfway.
  openUploads.set(context.sessionID, openIDs)
  for (const [index, path] of paths.slice(0, MAX_FILES).entries()) {
    const name = basename(path)
    showStep(`正在加入第 ${index + 1}/${paths.length} 份：${name}`)
    try {
      const file = await openFile(path)
      // In a folder the names were already filtered, but a file given by its own path comes
      // through filesToRead whatever its name.
      const reason = refusalOf(file, namePattern)
      // Thrown so that the catch below records it for this file. As a plain Error it doesn't end
      // the loop.
      if (reason) throw new Error(reason)
      const answer = await client.upload([{ name, data: file }], kb_id ? { kb_id } : undefined, options)
      const task_id = taskIDOf(answer)
      // An answer without a task id leaves nothing to wait for, and its item has no task_id.
      if (task_id) openIDs.add(task_id)
      items.push({ name, ...withoutAbsent({ task_id }) })
    } catch (error) {
      // A cancellation has to end the whole call, not be noted as the error of one file.
      options.signal.throwIfAborted()
      items.push({ name, error: messageOf(error) })
      // Without a sign-in, a connection or disk space, the other files would fail too.
      if (error instanceof QuorvelError && !REFUSAL_STATUSES.has(error.status)) break
    }
  }
  // Each file that was tried has added exactly one item, failed or not, so the rest starts at that
  // index. If the third of 130 files ends the loop, items has 3 entries and 127 paths are left.
  const not_submitted = paths.slice(items.length)
  return { items, total: items.length, ...(not_submitted.length > 0 && { not_submitted }) }
}

const MAX_MIB = 100

function refusalOf({ name, size }: File, namePattern: RegExp) {
  if (!namePattern.test(name)) return "不支持这种格式的文件"
  if (size === 0) return "文件是空的"
  // A file of exactly 100 MiB, which is 104,857,600 bytes, is still accepted.
  return size > MAX_MIB * 1024 * 1024 ? `文件超过 ${MAX_MIB} MB` : undefined
}

/** Returns the task's id. Each service puts it into a different field. */
function taskIDOf(answer: unknown) {
  // The candidates are tried in the order task_id, task_ids, results, and the first that is a
  // string wins. One id is enough, because uploadFiles sends a single file with each request.
  const { task_ids: ids, results, task_id: id } = recordOf(answer)
  return [id, ...(Array.isArray(ids) ? ids : []), ...recordsOf(results).map(({ task_id }) => task_id)].find(
    (each) => typeof each === "string"
  )
}
