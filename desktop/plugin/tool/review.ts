// The tools for the review product: uploading manuscripts, starting reviews and reading them.

import * as z from "zod/mini"
import { capabilities, type CapabilityName, groupOf, isCapabilityName } from "#common/cloud/capabilities.ts"
import { DOCUMENT_NAME_PATTERN } from "#desktop/cloud/knowledge/upload.ts"
import { callCapability } from "#desktop/plugin/tool/capability.ts"
import { filesToRead, openFile } from "#desktop/plugin/tool/file.ts"
import { askToRead, askToWrite, createStepReporter, tool } from "#desktop/plugin/tool/tool.ts"

/**
 * The operations come from the capability table, so a new entry in this group appears in the enum
 * and the description by itself. The slice relies on names in the group starting with
 * `orrinford.`: `orrinford.evaluate` becomes `evaluate`.
 */
const OPERATIONS = Object.keys(capabilities)
  .filter(isCapabilityName)
  .filter((name) => groupOf(name) === "orrinford" && name !== "orrinford.coin_history")
  .map((name) => name.slice("orrinford.".length))

/**
 * Puts back the prefix that `OPERATIONS` lost. The cast holds only for values from that list,
 * which the enum in `args` ensures.
 */
const capabilityOf = (operation: string) => `orrinford.${operation}` as CapabilityName

export const review = tool({
  description: `Orrinford's review of a manuscript. operation: ${OPERATIONS.join(", ")}.
"evaluate" starts a review of a project and costs coins, so start it once and only when the user asks for it; review_task {task_id} tells how far it is. The others read results.`,
  args: { operation: z.enum(OPERATIONS), project_id: z.optional(z.string()), task_id: z.optional(z.string()) },
  // The capability's effect picks the permission: "read" asks for reading, and anything else
  // counts as writing. The pattern contains effect and name, so a lasting approval of one
  // operation doesn't cover another.
  ask({ operation, ...parameters }) {
    const name = capabilityOf(operation)
    const { effect } = capabilities[name]
    return (effect === "read" ? askToRead : askToWrite)(`${effect}:${name}`, { name, parameters })
  },
  call: ({ operation, ...parameters }, scope) => callCapability(capabilityOf(operation), parameters, scope)
})

export const reviewUpload = tool({
  description: `Uploads a local manuscript to Orrinford as a new project and has it parsed. paths: the PDF, DOCX, TXT or MD files of one manuscript. Afterwards quorvel_review_upload_progress {task_id} tells when it can be reviewed. After a failure look at the projects first, and don't upload again.`,
  args: {
    paths: z.array(z.string()).check(z.minLength(1), z.maxLength(10)),
    project_name: z.string().check(z.trim(), z.minLength(1), z.maxLength(200))
  },
  ask: (request) => askToWrite("review:upload", request),
  async call({ paths, project_name }, scope) {
    // All files are opened before the upload starts. If one can't be opened, the call fails while
    // no project exists yet.
    const files = await Promise.all((await filesToRead(scope, paths, DOCUMENT_NAME_PATTERN)).map(openFile))
    const showStep = createStepReporter(scope)
    showStep(`正在上传 ${files.length} 个文件`)
    // The client calls this during the upload. Without a parse task id the project exists and
    // files are still being sent; with one, parsing has begun.
    const checkpoint = (known: { parseTaskID?: string }) =>
      showStep(known.parseTaskID ? "正在解析" : "项目已建立，正在上传")
    const receipt = await scope.client.uploadReview(files, project_name, { ...scope.options, checkpoint })
    // Reached only if the upload didn't throw.
    return { imported: true, ...receipt }
  }
})

export const reviewUploadProgress = tool({
  description: `Tells how far Orrinford is with parsing an uploaded manuscript.`,
  args: { task_id: z.string() },
  ask: () => askToRead("review:progress"),
  call: ({ task_id }, { client, options }) => client.reviewUploadProgress(task_id, options)
})
