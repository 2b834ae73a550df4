// Stores the uploaded files, named by the hash of their content. Each file's own name is stored too, so that the library
// can be restored without its database.

import { createHash, randomUUID } from "node:crypto"
import { openAsBlob } from "node:fs"
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { setImmediate } from "node:timers/promises"
import type { DocumentFormat } from "#common/document/format.ts"
import { move, retryWhileInUse } from "#common/node/file-in-use.ts"
import type { Documents, NewDocument } from "#desktop/local/knowledge/documents.ts"

export type Originals = ReturnType<typeof createOriginals>

const HASH = /^[\da-f]{64}$/
/** The name of a file that was being written, a UUID. */
const DRAFT = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

export function createOriginals(directory: string, documents: Documents) {
  const folder = join(directory, "originals")
  const nameFolder = join(directory, "names")
  const pathOf = (hash: string) => join(folder, hash)
  const namePathOf = (hash: string) => join(nameFolder, hash)

  // Runs after the start, which must succeed even if the database can't be opened.
  const restored = setImmediate()
    .then(restore)
    .catch((error: unknown) => console.error("Could not check the library's files", error))

  /**
   * Takes files without a document into the library again. The database is new or older than they are, or their deletion
   * was interrupted.
   */
  async function restore() {
    const stored = await readdir(folder).catch(() => [])
    if (stored.length === 0) return
    const names = documents.fileNames()
    for (const draft of stored.filter((name) => DRAFT.test(name))) await rm(pathOf(draft), { force: true })

    const lost: NewDocument[] = []
    for (const hash of stored.filter((name) => HASH.test(name) && !names.has(name)))
      lost.push({ hash, name: await nameOfLost(hash), size: (await stat(pathOf(hash))).size })
    if (lost.length > 0) {
      documents.restore(lost)
      console.warn(`The database lacked ${lost.length} files of the library. They are being taken in again`)
    }
    await storeMissingNames(names)
  }

  async function nameOfLost(hash: string) {
    const name = await readFile(namePathOf(hash), "utf8").catch(() => "")
    return name || `找回的文献 ${hash.slice(0, 8)}.${await extensionOf(pathOf(hash))}`
  }

  /** Earlier versions stored no names. */
  async function storeMissingNames(names: ReadonlyMap<string, string>) {
    await mkdir(nameFolder, { recursive: true })
    const present = new Set(await readdir(nameFolder))
    for (const [hash, name] of names) if (!present.has(hash)) await writeFile(namePathOf(hash), name)
  }

  return {
    pathOf,
    restored,

    async remove(hash: string) {
      for (const path of [pathOf(hash), namePathOf(hash)]) await retryWhileInUse(() => rm(path, { force: true }))
    },

    /** Writes the file atomically, and resolves once it is on disk. */
    async store(name: string, bytes: Uint8Array) {
      // The new file has no document yet, so it would be taken for a lost one.
      await restored
      const hash = createHash("sha256").update(bytes).digest("hex")
      const draft = pathOf(randomUUID())
      for (const needed of [folder, nameFolder]) await mkdir(needed, { recursive: true })
      try {
        await writeFile(namePathOf(hash), name)
        await writeFile(draft, bytes, { flush: true })
        await move(draft, pathOf(hash))
      } catch (error) {
        await rm(draft, { force: true })
        throw error
      }
      return hash
    }
  }
}

/** Bytes that no other files contain, by extension. Empty for a format without any. */
const SIGNATURES: Record<Exclude<DocumentFormat, "pdf">, Record<string, Buffer>> = {
  word: { docx: Buffer.from("word/document"), doc: Buffer.from("WordDocument", "utf16le") },
  slides: { pptx: Buffer.from("ppt/presentation"), ppt: Buffer.from("PowerPoint Document", "utf16le") },
  sheets: {
    xlsx: Buffer.from("xl/workbook"),
    xls: Buffer.from("Workbook", "utf16le"),
    ods: Buffer.from("opendocument.spreadsheet")
  }
}

async function extensionOf(path: string) {
  const file = await openAsBlob(path)
  if ((await file.slice(0, 1024).text()).includes("%PDF-")) return "pdf"
  const bytes = Buffer.from(await file.arrayBuffer())
  const signatures = Object.values(SIGNATURES).flatMap((each) => Object.entries(each))
  return signatures.find(([, signature]) => bytes.includes(signature))?.[0] ?? "txt"
}
