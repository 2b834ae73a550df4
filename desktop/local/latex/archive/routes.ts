// Imports a project from a ZIP file, and exports it as one. Without a cloud, only the disk limits its size.

import { mkdirSync } from "node:fs"
import { mkdtemp, rm } from "node:fs/promises"
import { join } from "node:path"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { removeSync } from "#common/file-in-use.ts"
import { messageText } from "#common/native/message-text.ts"
import { guessEntryPoint } from "#desktop/cloud/import/latex/source/entry-point.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"
import { MAX_TEXT_BYTES } from "#desktop/local/latex/files/kind.ts"
import { expectsUtf8, isInOldEncoding, toUtf8, usualOldEncoding } from "#desktop/local/latex/files/source-encoding.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { MAX_TITLE_LENGTH, PROJECT, projectRecord } from "#desktop/local/latex/projects/routes.ts"

/** Loaded on demand, because it is rarely needed. */
const loadZip = () => import("#desktop/local/latex/archive/zip.ts")

export function archiveRoutes({ projects, files }: Latex, directory: string) {
  const uploads = join(directory, "uploads")
  // An import may have been interrupted because the process was killed.
  removeSync(uploads, { recursive: true })

  return [
    route("POST", "/latex/projects/import", async ({ formOnDisk, signal }) => {
      mkdirSync(uploads, { recursive: true })
      const folder = await mkdtemp(join(uploads, "import-"))
      try {
        const { fields, files: uploadedFiles } = await formOnDisk(folder)
        const [file] = uploadedFiles
        if (!file) throw new HttpError("invalid", "Invalid file")
        const archive = await (await loadZip()).openArchive(file.path)
        const sources = await archive.sources()
        const entry = guessEntryPoint(sources.flatMap(textOf))
        if (!entry) throw new HttpError("invalid", messageText("cloud.zipNoTex"))
        signal.throwIfAborted()
        const name = fields.get("title")?.trim() || file.name.replace(/\.zip$/i, "").trim() || "LaTeX"
        const contents = sources.flatMap(({ content }) => content ?? [])
        const unpacked = expectsUtf8(entry.engine, contents) ? inUtf8(archive.files(), contents) : archive.files()
        const project = await projects.import({ ...entry, title: name.slice(0, MAX_TITLE_LENGTH) }, unpacked)
        // Null means that the installed packages were not checked.
        return {
          ...projectRecord(project),
          missing_dependencies: null,
          skipped_links: archive.links,
          renamed_files: archive.renamed
        }
      } finally {
        await rm(folder, { recursive: true, force: true })
      }
    }),

    route("GET", `${PROJECT}/download`, async ({ params }) => {
      // All texts are read here, so the archive is a consistent snapshot. Other files never change.
      const contents = files.list(projects.get(params.id).id).map((file) => {
        const text = file.kind === "text" ? files.bytes(file) : undefined
        const read = file.kind === "directory" ? undefined : () => text ?? files.bytes(file)
        return { path: file.path, modified: new Date(file.updatedAt), read }
      })
      return new Response((await loadZip()).packArchive(contents), { headers: { "content-type": "application/zip" } })
    })
  ]
}

const textOf = ({ path, content }: NewFile) =>
  content ? { path, text: decodeAnyEncoding(content.subarray(0, MAX_TEXT_BYTES)) } : []

async function* inUtf8(files: AsyncIterable<NewFile>, sources: readonly Uint8Array[]) {
  const usual = usualOldEncoding(sources)
  for await (const file of files) yield isInOldEncoding(file) ? toUtf8(file, usual) : file
}
