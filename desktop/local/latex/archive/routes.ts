import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import { entryPoint } from "#desktop/local/latex/archive/entry-point.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { MAX_TITLE_LENGTH, PROJECT, projectRecord } from "#desktop/local/latex/projects/routes.ts"

/** An archive of 50 MB, and the overhead of the form. */
const MAX_FORM_BYTES = 51 * MEBIBYTE

/** Loaded on demand, because it is rarely needed. */
const loadZip = () => import("#desktop/local/latex/archive/zip.ts")

export const archiveRoutes = ({ projects, files }: Latex) => [
  route("POST", "/latex/projects/import", async ({ form, signal }) => {
    const { fields, files: uploads } = await form(MAX_FORM_BYTES)
    const [archive] = uploads
    if (!archive) throw new HttpError("invalid", "Invalid file")
    const contents = await (await loadZip()).unpack(archive.bytes)
    const entry = entryPoint(contents.files)
    if (!entry) throw new HttpError("invalid", "ZIP 内没有 .tex 源文件，不能作为 LaTeX 项目导入")
    signal.throwIfAborted()
    const name = fields.get("title")?.trim() || archive.name.replace(/\.zip$/i, "").trim() || "LaTeX"
    const project = await projects.import({ ...entry, title: name.slice(0, MAX_TITLE_LENGTH) }, contents.files)
    // Null means that the installed packages were not checked.
    return { ...projectRecord(project), missing_dependencies: null, skipped_links: contents.links }
  }),

  route("GET", `${PROJECT}/download`, async ({ params }) => {
    // Read without an await in between, so the archive is a consistent snapshot.
    const contents = files.list(projects.get(params.id).id).map((file) => ({
      path: file.path,
      modified: new Date(file.updatedAt),
      ...(file.kind !== "directory" && { content: files.bytes(file) })
    }))
    return new Response(await (await loadZip()).pack(contents), { headers: { "content-type": "application/zip" } })
  })
]
