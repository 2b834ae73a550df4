import * as z from "zod/mini"
import { LATEX_TRASH_PAGE_SIZE, type LatexFileContent, type TrashedLatexFile } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import { readNewFile } from "#desktop/local/latex/encoding/source-text.ts"
import type { NewFile, ProjectFile } from "#desktop/local/latex/files/files.ts"
import { MAX_TEXT_BYTES, mimeTypeOf } from "#desktop/local/latex/files/kind.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { pageIn, PROJECT } from "#desktop/local/latex/projects/routes.ts"
import type { FileAddresses } from "#desktop/local/storage/files.ts"

const FILE = `${PROJECT}/files/{*path}` as const
const MAX_UPLOAD_BYTES = 100 * MEBIBYTE
/** In JSON, backslashes and line ends take two bytes. */
const MAX_JSON_BYTES = 2 * MAX_TEXT_BYTES

const Version = z.optional(z.int())
const Creation = z.object({ path: z.string(), content: z.optional(z.string()) })
const Rename = z.object({ old_path: z.string(), new_path: z.string(), expected_version: Version })
const Write = z.union([
  z.object({ is_directory: z.literal(true) }),
  z.object({ content: z.string(), expected_version: Version })
])

export function fileRoutes({ projects, files, texts, encodings }: Latex, addresses: FileAddresses) {
  const fileAt = ({ id, path }: { id: string; path: string }) => files.get(projects.get(id).id, path)

  const create = (id: string, file: NewFile) => fileRecord(files.create(projects.get(id).id, file))

  const fileRecord = (file: ProjectFile) => ({
    id: file.id,
    path: file.path,
    version: file.version,
    updated_at: file.updatedAt,
    is_directory: file.kind === "directory",
    ...(file.kind !== "directory" && { size: file.size, mime_type: mimeTypeOf(file) }),
    ...(file.kind === "asset" && {
      storage_url: addresses.address("latex-assets", { id: file.projectID, name: file.path })
    })
  })

  return [
    route("GET", `${PROJECT}/files`, ({ params }) => {
      const project = projects.get(params.id)
      const encodingsByID = new Map(encodings.listForTeX(project).map(({ file, encoding }) => [file.id, encoding]))
      const records = files.list(project.id).map((file) => {
        const encoding = encodingsByID.get(file.id) ?? "utf-8"
        // The editor marks the characters that the encoding lacks.
        return { ...fileRecord(file), ...(encoding !== "utf-8" && { mime_type: `text/plain; charset=${encoding}` }) }
      })
      return { files: records }
    }),

    route("POST", `${PROJECT}/files`, async ({ params, json }) => {
      const { path, content = "" } = await json(Creation, MAX_JSON_BYTES)
      return create(params.id, { path, content: Buffer.from(content) })
    }),

    route("POST", `${PROJECT}/files/upload`, async ({ params, form }) => {
      const { fields, files } = await form(MAX_UPLOAD_BYTES)
      const [file] = files
      if (!file) throw new HttpError("invalid", "Invalid file")
      const path = fields.get("path") ?? file.name
      const expected = () => encodings.expectationFor(projects.get(params.id), path)
      return create(params.id, readNewFile({ path, content: file.bytes }, expected))
    }),

    route("GET", FILE, ({ params }): LatexFileContent => {
      const file = fileAt(params)
      return { ...fileRecord(file), ...(file.kind === "text" && { content: files.text(file) }) }
    }),

    route("PUT", FILE, async ({ params, json }) => {
      const write = await json(Write, MAX_JSON_BYTES)
      if ("is_directory" in write) return create(params.id, { path: params.path })
      // Without a version, only a new file can be written.
      if (write.expected_version === undefined)
        return create(params.id, { path: params.path, content: Buffer.from(write.content) })
      const file = requireVersion(fileAt(params), write.expected_version)
      if (file.kind !== "text") throw new HttpError("conflict", messageText("local.notText", { path: file.path }))
      return fileRecord(files.write(file, write.content))
    }),

    route("DELETE", FILE, ({ params }) => {
      const file = fileAt(params)
      files.trash(file)
      return { id: file.id, path: file.path, deleted: true }
    }),

    route("POST", `${PROJECT}/rename`, async ({ params, json }) => {
      const { old_path, new_path, expected_version } = await json(Rename)
      const { id } = projects.get(params.id)
      if (expected_version !== undefined) requireVersion(files.get(id, old_path), expected_version)
      const { from, to } = files.rename(id, old_path, new_path)
      // A folder that exists only implicitly has no record.
      const file = files.find(id, to)
      return { ...(file && fileRecord(file)), path: to, old_path: from, renamed: true }
    }),

    route("GET", `${PROJECT}/trash`, ({ params, query }): { files: TrashedLatexFile[] } => ({
      files: files
        .listTrashed(projects.get(params.id).id, pageIn(query, LATEX_TRASH_PAGE_SIZE))
        .map(({ id, path, deletedAt }) => ({ id, path, deleted_at: deletedAt, purge_at: null }))
    })),

    route("POST", `${PROJECT}/trash/{file}/restore`, ({ params }) =>
      fileRecord(files.restore(projects.get(params.id).id, params.file))
    ),

    /** Clients ask for access before they open the WebSocket of a shared text. */
    route("GET", "/latex/hocuspocus/auth", ({ query }) => {
      const fileID = query.get("file_id") ?? ""
      return { file_id: fileID, project_id: texts.requireEditable(fileID).projectID, role: "owner" }
    }),

    addresses.route("latex-assets", ({ id, name }) => {
      const file = fileAt({ id, path: name })
      return new Blob([files.bytes(file)], { type: mimeTypeOf(file) })
    })
  ]
}

function requireVersion(file: ProjectFile, expected: number) {
  // The message doesn't name the current version: a model would send the same text again, and overwrite the user's
  // changes.
  if (file.version !== expected) throw new HttpError("conflict", messageText("local.fileChanged", { path: file.path }))
  return file
}
