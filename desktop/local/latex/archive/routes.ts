// Imports a project from a ZIP file, and exports it as one. Without a cloud, only the disk limits its size.

import { isUtf8 } from "node:buffer"
import { mkdirSync } from "node:fs"
import { mkdtemp, rm } from "node:fs/promises"
import { join } from "node:path"
import { decodeAnyEncoding, guessEncoding } from "#common/encoding/encoding.ts"
import { messageText } from "#common/native/message-text.ts"
import { removeSync } from "#common/node/file-in-use.ts"
import { guessEntryPoint } from "#desktop/cloud/import/latex/source/entry-point.ts"
import type { SourceText } from "#desktop/cloud/import/latex/source/references.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import { declaredEncodings, stepsOf } from "#desktop/local/latex/encoding/declarations.ts"
import { encodeSource, isUtf16, readNewFile } from "#desktop/local/latex/encoding/source-text.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"
import { MAX_TEXT_BYTES } from "#desktop/local/latex/files/kind.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import { MAX_TITLE_LENGTH, PROJECT, projectRecord } from "#desktop/local/latex/projects/routes.ts"

/** The part of an import's time in which the archive arrives. */
const RECEIVING = 0.4

/** Loaded on demand, because it is rarely needed. */
const loadZip = () => import("#desktop/local/latex/archive/zip.ts")

export function archiveRoutes({ projects, files, encodings }: Latex, directory: string) {
  const uploads = join(directory, "uploads")
  // An import may have been interrupted because the process was killed.
  removeSync(uploads, { recursive: true })
  /** How far each running import is, from 0 to 1, by the id that its client has chosen. */
  const progress = new Map<string, number>()

  return [
    route("GET", "/latex/imports/{id}", ({ params }) => ({ fraction: progress.get(params.id) ?? 0 })),

    route("POST", "/latex/projects/import", async ({ query, formOnDisk, signal }) => {
      const importID = query.get("import_id")
      const report = (fraction: number) => void (importID && progress.set(importID, fraction))
      mkdirSync(uploads, { recursive: true })
      const folder = await mkdtemp(join(uploads, "import-"))
      try {
        const { fields, files: uploadedFiles } = await formOnDisk(folder, (fraction) => report(fraction * RECEIVING))
        const [file] = uploadedFiles
        if (!file) throw new HttpError("invalid", "Invalid file")
        const archive = await (await loadZip()).openArchive(file.path)
        const sources = await archive.sources()
        const texts = sources.flatMap(textOf)
        const entry = guessEntryPoint(texts)
        if (!entry) throw new HttpError("invalid", messageText("cloud.zipNoTex"))
        signal.throwIfAborted()
        const name = fields.get("title")?.trim() || file.name.replace(/\.zip$/i, "").trim() || "LaTeX"
        const unpacked = inUtf8(archive.files(), entry.mainFile, sources, texts)
        const counted = countBytes(unpacked, (bytes) => report(RECEIVING + (1 - RECEIVING) * (bytes / archive.size)))
        const project = await projects.import({ ...entry, title: name.slice(0, MAX_TITLE_LENGTH) }, counted)
        // Null means that the installed packages were not checked.
        return {
          ...projectRecord(project),
          missing_dependencies: null,
          skipped_links: archive.links,
          renamed_files: archive.renamed
        }
      } finally {
        if (importID) progress.delete(importID)
        await rm(folder, { recursive: true, force: true })
      }
    }),

    route("GET", `${PROJECT}/download`, async ({ params }) => {
      // All texts are read here, so the archive is a consistent snapshot. Other files never change.
      const project = projects.get(params.id)
      const written = new Map(encodings.list(project).map(({ file, encoding }) => [file.id, encoding]))
      const contents = files.list(project.id).map((file) => {
        const encoding = written.get(file.id)
        const text = encoding === undefined ? undefined : encodeSource(files.read(file), encoding)
        const read = file.kind === "directory" ? undefined : () => text ?? files.bytes(file)
        return { path: file.path, modified: new Date(file.updatedAt), read }
      })
      return new Response((await loadZip()).packArchive(contents), { headers: { "content-type": "application/zip" } })
    })
  ]
}

const textOf = ({ path, content }: NewFile) =>
  content ? { path, text: decodeAnyEncoding(content.subarray(0, MAX_TEXT_BYTES)) } : []

async function* inUtf8(
  files: AsyncIterable<NewFile>,
  mainFile: string,
  sources: readonly NewFile[],
  texts: readonly SourceText[]
) {
  const steps = new Map(texts.map((source) => [source.path, stepsOf(source)]))
  // The other files, such as bibliographies, have no declarations.
  const declared = declaredEncodings(mainFile, (path) => steps.get(path) ?? [], false)
  const usual = usualOldEncoding(sources)
  for await (const file of files)
    yield readNewFile(file, () => ({ declared: declared.get(file.path) ?? declared.get(mainFile), usual }))
}

/** Passes the files on, and calls `report` with the size of all that the importer has finished. */
async function* countBytes(files: AsyncIterable<NewFile>, report: (bytes: number) => void) {
  let bytes = 0
  for await (const file of files) {
    yield file
    bytes += file.content?.length ?? 0
    report(bytes)
  }
}

/** Returns the encoding of the longest source that isn't in Unicode, since its guess is the safest. */
function usualOldEncoding(sources: readonly NewFile[]) {
  const old = sources.flatMap(({ content }) => (content && !isUtf8(content) ? [content] : []))
  for (const content of old.toSorted((one, other) => other.length - one.length)) {
    const encoding = guessEncoding(content)
    if (!isUtf16(encoding)) return encoding
  }
  return undefined
}
