/*
 * Turns HTTP requests about a project's compiles into calls to the compiler, and its jobs into
 * records for the client. Starting a job answers at once with its id and status, and the outcome
 * is read later through the status and log routes. The record of a successful job carries the
 * address of its PDF, which the last route serves.
 */
import { openAsBlob } from "node:fs"
import * as z from "zod/mini"
import { isDocument } from "#common/latex/path.ts"
import type { LatexJob, LatexLog } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import { requirePath } from "#desktop/local/latex/files/paths.ts"
import { PROJECT } from "#desktop/local/latex/projects/routes.ts"
import type { FileAddresses } from "#desktop/local/storage/files.ts"
import type { Compiler } from "#desktop/local/tex/compiler.ts"
import { ARTIFACTS, type Job } from "#desktop/local/tex/jobs.ts"

const JOB = `${PROJECT}/compile/{job}` as const

/**
 * Pages and lines count from 1, so 0 is rejected before it reaches the compiler.
 */
const Ordinal = z.int32().check(z.minimum(1))
/**
 * Both the body and `main_file` may be left out. The compiler then gets undefined as the main
 * file.
 */
const Request = z.optional(z.object({ main_file: z.optional(z.string()) }))
const PdfPoint = z.object({ page: Ordinal, x: z.number(), y: z.number() })
const SourcePoint = z.object({ file: z.string(), line: Ordinal })

export function compileRoutes({ compiler, files }: { compiler: Compiler; files: FileAddresses }) {
  function recordOf({ id, status, message, createdAt, finishedAt }: Job): LatexJob {
    const record = { id, status, error_message: message, created_at: createdAt, finished_at: finishedAt }
    if (status !== "success") return record
    const pdf_url = files.address("latex-output", { id, name: ARTIFACTS.pdf })
    // The address is given even if the PDF is gone, so clients need `artifact_available` to tell.
    return { ...record, pdf_url, artifact_available: compiler.artifact(id, "pdf") !== undefined }
  }

  return [
    route("POST", `${PROJECT}/compile`, async ({ params, json }) => {
      const requested = (await json(Request))?.main_file
      const mainFile = requested === undefined ? undefined : requirePath(requested)
      if (mainFile && !isDocument(mainFile)) throw new HttpError("invalid", messageText("local.mainIsTex"))
      const { id, status } = compiler.start(params.id, mainFile)
      return { job_id: id, status }
    }),

    route("GET", `${PROJECT}/compile/status`, ({ params }) => compiler.list(params.id).map(recordOf)),

    route("GET", `${JOB}/log`, async ({ params }): Promise<LatexLog> => {
      // Must come first: `errors` takes only the job's id, so this is the step that ties the job
      // to the project.
      const job = compiler.get(params.id, params.job)
      return { error_message: job.message, errors: compiler.errors(job.id), log_text: await compiler.log(job) }
    }),

    route("DELETE", JOB, async ({ params }) => recordOf(await compiler.cancel(params.id, params.job))),

    route("POST", `${JOB}/synctex`, async ({ params, json }) =>
      compiler.sourceLineAt(params.id, params.job, await json(PdfPoint))
    ),

    route("POST", `${JOB}/synctex/view`, async ({ params, json }) =>
      compiler.pdfPlaceOf(params.id, params.job, await json(SourcePoint))
    ),

    files.route("latex-output", ({ id }) => {
      const path = compiler.artifact(id, "pdf")
      return path ? openAsBlob(path, { type: "application/pdf" }) : undefined
    })
  ]
}
