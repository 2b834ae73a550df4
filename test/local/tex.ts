// For tests that compile with a real TeX.

import { test, type TestContext, vi } from "vitest"
import * as z from "zod/mini"
import { LOCAL_BACKEND } from "#common/product.ts"
import { hasTex } from "#scripts/system-packages.ts"
import type { Local } from "#test/local/services.ts"

/**
 * Compiles projects on the local services with an installed TeX, which is looked up once when the
 * module loads. `texTest` uses that result to run, skip or fail a test. `texProject` prepares a
 * project and adds functions for its jobs: `start` returns a job's ID, `waitForEnd` polls until
 * that job is over and adds its log, and `compile` does both. Its result can go to `download`.
 */
const isInstalled = hasTex()
const PATIENCE = { timeout: 100_000, interval: 25 }

const Started = z.object({ job_id: z.string() })
/**
 * Loose objects keep fields that aren't named here, so tests can still inspect them.
 */
const Jobs = z.array(z.looseObject({ id: z.string(), status: z.string(), pdf_url: z.optional(z.string()) }))
const Log = z.object({ log_text: z.string(), error_message: z.nullable(z.string()), errors: z.array(z.unknown()) })

/** Without TeX, the test is reported as skipped, or fails on CI. */
export function texTest(name: string, body: (context: TestContext) => Promise<void>) {
  test(name, (context) => {
    if (isInstalled) return body(context)
    if (process.env["CI"]) throw new Error("TeX is not installed")
    context.skip("TeX is not installed")
  })
}

export const article = (body: string, preamble = "") =>
  `\\documentclass{article}${preamble}\n\\begin{document}\n${body}\n\\end{document}\n`

/** Creates a project with these files, and functions for its compile jobs. */
export async function texProject(local: Local, files: Record<string, string>, engine = "pdflatex") {
  // "main.tex" is split off because a new project already has one; it is overwritten below instead
  // of uploaded.
  const { "main.tex": main, ...others } = files
  const project = await local.createProject(others)
  await project.call("PATCH", "", { engine })

  // Reads the current version just before writing and sends it as the expected one, so callers
  // needn't track versions.
  const write = async (path: string, content: string) =>
    project.call("PUT", `/files/${path}`, { content, expected_version: (await project.read(path)).version })
  const jobs = async () => Jobs.parse((await project.call("GET", "/compile/status")).body)
  const start = async (main_file?: string) =>
    Started.parse((await project.call("POST", "/compile", { main_file })).body).job_id

  async function waitForEnd(jobID: string) {
    // A job that isn't listed yet keeps the wait going. Any status besides these two ends it, so a
    // failed compilation is returned too, not thrown.
    const hasEnded = ({ id, status }: z.infer<typeof Jobs>[number]) =>
      id === jobID && status !== "queued" && status !== "compiling"
    const job = await vi.waitUntil(async () => (await jobs()).find(hasEnded), PATIENCE)
    return { ...job, ...Log.parse((await project.call("GET", `/compile/${jobID}/log`)).body) }
  }

  // Without a "main.tex" in `files`, the project keeps the one it was created with.
  if (main !== undefined) await write("main.tex", main)
  return {
    ...project,
    write,
    jobs,
    start,
    waitForEnd,
    compile: async (mainFile?: string) => waitForEnd(await start(mainFile)),
    // Points the PDF's address at the server of this test. A job without a PDF yields an empty
    // URL, which `fetch` rejects.
    download: ({ pdf_url = "" }: { pdf_url?: string | undefined }) => fetch(pdf_url.replace(LOCAL_BACKEND, local.url))
  }
}

/** A PDF with an empty page. */
export const ONE_PAGE = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<<>>>>endobj
xref
0 4
0000000000 65535 f${" "}
0000000009 00000 n${" "}
0000000052 00000 n${" "}
0000000101 00000 n${" "}
trailer<</Size 4/Root 1 0 R>>
startxref
174
%%EOF
`
