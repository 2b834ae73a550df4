import { openAsBlob } from "node:fs"
import { extname } from "node:path"
import * as z from "zod/mini"
import { FILE_LIMIT, LIBRARY_FORMATS } from "#common/cloud/knowledge.ts"
import { documentType } from "#common/document/format.ts"
import { withoutAbsent } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { highlight } from "#common/search/highlight.ts"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { UploadedFile } from "#desktop/local/http/form.ts"
import { route } from "#desktop/local/http/route.ts"
import { type Document, nameOf, type NewDocument, workOf } from "#desktop/local/knowledge/documents.ts"
import type { Knowledge } from "#desktop/local/knowledge/knowledge.ts"
import { excerpt, snippet } from "#desktop/local/knowledge/search/excerpt.ts"
import type { FileAddresses } from "#desktop/local/storage/files.ts"

const MAX_FILE_BYTES = 100 * MEBIBYTE
const TEXT_TYPES: Record<string, string> = { txt: "text/plain", md: "text/markdown" }
const formatOf = (name: string) => extname(name).toLowerCase().slice(1)

const Ordinal = z.int32().check(z.minimum(1))
const Paging = { page: z._default(Ordinal, 1), page_size: z._default(Ordinal, 20) }
const IDs = z.array(z.string()).check(z.maxLength(1000))
const Listing = z.object({ kb_id: z.string(), folder_id: z.optional(z.string()), ...Paging })
const Target = z.object({ kb_id: z.string(), doc_id: z.string() })
const Download = z.extend(Target, { download_type: z._default(z.enum(["original", "markdown"]), "original") })
const Query = z.object({
  query: z.string().check(z.maxLength(1000)),
  collection_ids: IDs,
  /**
   * Only `identifier` is supported. Any other filter finds nothing, because document types and most years are unknown.
   */
  filters: z._default(z.looseObject({ identifier: z.optional(IDs) }), {}),
  ...Paging
})

export function knowledgeRoutes({ knowledge, files }: { knowledge: Knowledge; files: FileAddresses }) {
  const { documents, originals, parseQueue, search } = knowledge

  const stateOf = (document: Document) => document.status ?? (parseQueue.isParsing(document) ? "processing" : "queued")

  const recordOf = (document: Document) => ({
    id: document.id,
    ...metadataRow(document),
    doc_name: document.name,
    size: document.size,
    created_at: document.createdAt,
    status: stateOf(document),
    ...(document.message !== null && { message: document.message }),
    access: document.status === "success" ? ["preview", "download"] : ["download"]
  })

  function requireDocument({ kb_id, doc_id }: z.output<typeof Target>) {
    const document = documents.get(doc_id)
    if (document.baseID !== kb_id) throw new HttpError("not_found", messageText("local.otherBase"))
    return document
  }

  /** Stores all uploaded files, or none if one of them is invalid. */
  async function storeUploads(baseID: string | null, uploads: readonly UploadedFile[]) {
    if (uploads.length === 0 || uploads.length > FILE_LIMIT)
      throw new HttpError("invalid", messageText("local.uploadCount", { count: FILE_LIMIT }))
    for (const { name, bytes } of uploads) {
      if (!LIBRARY_FORMATS.includes(formatOf(name)))
        throw new HttpError("invalid", messageText("local.formats", { formats: LIBRARY_FORMATS.join("、"), name }))
      if (bytes.length === 0) throw new HttpError("invalid", messageText("local.emptyUpload", { name }))
    }
    const stored: NewDocument[] = []
    for (const { name: rawName, bytes } of uploads) {
      const name = rawName.toWellFormed()
      stored.push({ name, size: bytes.length, hash: await originals.store(name, bytes) })
    }
    const added = documents.add(baseID, stored)
    parseQueue.wake()
    for (const { replacedHash } of added)
      if (replacedHash !== undefined)
        await removeUnused(replacedHash).catch((error: unknown) => console.warn("A replaced file was kept", error))
    return { task_ids: added.map(({ id }) => id) }
  }

  async function removeUnused(hash: string) {
    if (!documents.fileNames().has(hash)) await originals.remove(hash)
  }

  const scopeOf = ({ collection_ids, filters }: z.output<typeof Query>) => {
    const { identifier, ...others } = filters
    return { baseIDs: Object.keys(others).length > 0 ? [] : collection_ids, documentIDs: identifier }
  }

  /** A message for searches that may have missed something, or had nothing to search. */
  function hintFor(phrases: readonly string[], baseIDs: readonly string[]) {
    if (phrases.length === 0) return { message: messageText("local.noWords") }
    if (baseIDs.length > 0 && baseIDs.every((id) => documents.count(id) === 0))
      return { message: messageText("local.noDocuments") }
    const waiting = documents.countWaiting(baseIDs)
    return waiting > 0 ? { message: messageText("local.waiting", { count: waiting }) } : {}
  }

  const addressOf = (bucket: "knowledge-originals" | "knowledge-texts", { id, name }: Document) => ({
    url: files.address(bucket, { id, name: bucket === "knowledge-texts" ? `${nameOf(name)}.md` : name })
  })

  return [
    route("POST", "/knowledgebase/list", () =>
      documents
        .bases()
        .map((base) => ({ ...base, type: "personal", role: "owner", doc_count: documents.count(base.id) }))
    ),

    route("POST", "/knowledgebase/doc/list", async ({ json }) => {
      const { kb_id, folder_id, page, page_size: limit } = await json(Listing)
      const baseID = documents.requireBase(kb_id)
      if (folder_id) throw new HttpError("not_found", messageText("local.noFolder"))
      const rows = documents.list(baseID, { offset: (page - 1) * limit, limit })
      return { data: rows.map(recordOf), total: documents.count(baseID), folders: [] }
    }),

    route("POST", "/knowledgebase/doc/preview", async ({ json }) => ({
      type: "md",
      content: documents.text(requireDocument(await json(Target)))
    })),

    route("GET", "/knowledgebase/quota", () => ({
      max_size: MAX_FILE_BYTES,
      // Per upload. The total size is limited only by the disk.
      upload_bytes: MAX_FILE_BYTES,
      batch_upload_count_limit: FILE_LIMIT
    })),

    route("POST", "/knowledgebase/doc/upload", async ({ form }) => {
      const { fields, files } = await form(MAX_FILE_BYTES + MEBIBYTE)
      return storeUploads(documents.requireBase(fields.get("kb_id") ?? ""), files)
    }),

    route("POST", "/knowledgebase/doc/upload/progress/batch", async ({ json }) => {
      const { task_ids } = await json(z.object({ task_ids: IDs }))
      return task_ids.flatMap((id) => {
        const document = documents.find(id)
        if (!document) return []
        const progress = { queued: 0, processing: 50, success: 100, failed: 100 }[stateOf(document)]
        return { ...recordOf(document), progress }
      })
    }),

    route("POST", "/knowledgebase/doc/download", async ({ json }) => {
      const { download_type, ...target } = await json(Download)
      const document = requireDocument(target)
      if (download_type === "original") return addressOf("knowledge-originals", document)
      if (document.status !== "success") throw new HttpError("conflict", messageText("local.notParsed"))
      return addressOf("knowledge-texts", document)
    }),

    route("POST", "/knowledgebase/doc/delete", async ({ json }) => {
      const { doc_id } = await json(z.object({ doc_id: z.string() }))
      const { hash } = documents.remove(doc_id)
      parseQueue.forgetWords()
      await removeUnused(hash)
      return {}
    }),

    route("POST", "/knowledgebase/temporary/list", () =>
      documents.list(null, { offset: 0, limit: 1000 }).map(recordOf)
    ),

    route("POST", "/knowledgebase/temporary/upload-file", async ({ form }) =>
      storeUploads(null, (await form(MAX_FILE_BYTES + MEBIBYTE)).files)
    ),

    route("POST", "/knowledgebase/temporary/content", async ({ json }) => {
      const { doc_ids } = await json(z.object({ doc_ids: IDs }))
      return doc_ids
        .flatMap((id) => documents.find(id) ?? [])
        .filter(({ baseID }) => baseID === null)
        .map((document) => ({ ...recordOf(document), content: documents.text(document) }))
    }),

    route("POST", "/search/precise/chunks", async ({ json }) => {
      const request = await json(Query)
      const { phrases, total, passages } = search.passages(request.query, scopeOf(request), request.page_size)
      return {
        items: passages.map(({ documentID, baseID, name, work, page, start, text }) => {
          const found = excerpt(text, phrases)
          return {
            // Citation markers are made from the DOI if there is one. Without it, a document has the same marker in all
            // results.
            ...metadataRow({ name, work }, { withDOI: false }),
            collection_id: baseID,
            // The client uses these to read on after the passage.
            doc_id: documentID,
            offset: start + found.start,
            ...(page !== null && { page }),
            content: found.text.trim()
          }
        }),
        total,
        ...hintFor(phrases, request.collection_ids)
      }
    }),

    route("POST", "/search/precise", async ({ json }) => {
      const request = await json(Query)
      const { page, page_size: limit } = request
      const range = { offset: (page - 1) * limit, limit }
      const { phrases, total, documents } = search.documents(request.query, scopeOf(request), range)
      return {
        items: documents.map((passages) => {
          const { documentID, baseID, name, work } = passages[0]!
          const row = metadataRow({ name, work })
          return {
            identifier: documentID,
            ...row,
            collection_id: baseID,
            highlight: {
              title: highlight(row.title, phrases),
              content: passages.map(({ text }) => snippet(text.trim(), phrases)),
              // Parallel to `content`. A cloud doesn't provide them.
              pages: passages.map(({ page }) => page)
            }
          }
        }),
        total,
        total_pages: Math.ceil(total / limit),
        ...hintFor(phrases, request.collection_ids)
      }
    }),

    route("POST", "/public-kb/download-availability", async ({ json }) => {
      const { identifiers } = await json(z.object({ identifiers: IDs }))
      const items = identifiers.map((id) => [id, { public_download_available: documents.find(id) !== undefined }])
      return { items: Object.fromEntries(items) }
    }),

    route("POST", "/public-kb/download", async ({ json }) => {
      const { identifier } = await json(z.object({ identifier: z.string() }))
      return addressOf("knowledge-originals", documents.get(identifier))
    }),

    files.route("knowledge-originals", ({ id }) => {
      const { hash, name } = documents.get(id)
      return openAsBlob(originals.pathOf(hash), { type: documentType(name)?.mime ?? TEXT_TYPES[formatOf(name)] ?? "" })
    }),

    files.route("knowledge-texts", ({ id }) => new Blob([documents.text(documents.get(id))], { type: "text/markdown" }))
  ]
}

/** The bibliographic data of a document, in the cloud's format. */
function metadataRow(document: Pick<Document, "name" | "work">, { withDOI = true } = {}) {
  const { title, isTitled, authors, journal, publisher, year, volume, issue, pages, doi } = workOf(document)
  const [start_page, end_page] = pages?.split(/-(.*)/) ?? []
  return {
    title,
    ...withoutAbsent({
      title_is_file_name: isTitled ? undefined : true,
      is_pdf: formatOf(document.name) === "pdf" ? undefined : false,
      author: authors,
      journal,
      publisher,
      publish_year: year,
      volume,
      issue,
      start_page,
      end_page,
      doi: withDOI ? doi : undefined
    })
  }
}
