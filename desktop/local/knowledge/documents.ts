// Stores the documents of the knowledge bases, the files uploaded to conversations, and the text of both.

import { randomUUID } from "node:crypto"
import { parse as parsePath } from "node:path"
import { setImmediate } from "node:timers/promises"
import { READER_VERSION } from "#common/document/reader.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { ParsedDocument } from "#desktop/local/knowledge/parse/parse.ts"
import type { Passage } from "#desktop/local/knowledge/parse/passages.ts"
import type { Work } from "#desktop/local/knowledge/parse/work.ts"
import { toIndexText } from "#desktop/local/knowledge/search/words.ts"
import { PASSAGE_BITS } from "#desktop/local/knowledge/tables.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Documents = ReturnType<typeof createDocuments>

export interface Document {
  sequence: number
  id: string
  /** Null for a file that was uploaded to a conversation. */
  baseID: string | null
  name: string
  hash: string
  size: number
  createdAt: string
  attempts: number
  /** Null until it has been parsed. */
  status: "success" | "failed" | null
  /** Why parsing failed, or which part of the text is missing. */
  message: string | null
  /** The file's metadata about the work in it (`Work`), as JSON. Null until it has been parsed. */
  work: string | null
}

export type NewDocument = Pick<Document, "name" | "hash" | "size">

/** Passages per transaction. Each one blocks this process, which also saves LaTeX texts. */
const BATCH = 100

/** Takes some ten milliseconds. */
const MERGED_PAGES = 200

/** Documents that were added with a longer pause between them belong to different uploads. */
const PAUSE_S = 10

const SELECT = `
  SELECT sequence, id, base_id AS baseID, name, hash, size, created_at AS createdAt, attempts, status, message,
    work
  FROM knowledge_document`
const IS_IN_DOCUMENT = `BETWEEN :sequence << ${PASSAGE_BITS} AND ((:sequence + 1) << ${PASSAGE_BITS}) - 1`

export function createDocuments(database: Database) {
  const find = (id: string) => database.get<Document>(`${SELECT} WHERE id = ?`, id)

  function get(id: string) {
    const document = find(id)
    if (!document) throw new HttpError("not_found", messageText("local.fileGone"))
    return document
  }

  function insert(baseID: string | null, { name, hash, size }: NewDocument) {
    const row = { id: randomUUID(), baseID, name, hash, size, now: new Date().toISOString() }
    database.run(
      `INSERT INTO knowledge_document (id, base_id, name, hash, size, created_at)
       VALUES (:id, :baseID, :name, :hash, :size, :now)`,
      row
    )
    return row.id
  }

  /** A document that had failed can get other content while it is parsed again. */
  const hasNewContent = ({ id, hash }: Document) => (find(id)?.hash ?? hash) !== hash

  function removePassages({ sequence }: Document) {
    database.transaction(() => {
      // The document must not count as searchable if storing the new passages fails.
      database.run("UPDATE knowledge_document SET status = NULL WHERE sequence = ?", sequence)
      database.run(`DELETE FROM knowledge_index WHERE rowid ${IS_IN_DOCUMENT}`, { sequence })
      database.run(`DELETE FROM knowledge_passage WHERE id ${IS_IN_DOCUMENT}`, { sequence })
    })
  }

  function addPassages({ sequence, name }: Document, title: string, passages: readonly Passage[], firstIndex: number) {
    const words = toIndexText([...new Set([title, nameOf(name)])].join("\n"))
    database.transaction(() => {
      for (const [index, { page, start, text }] of passages.entries()) {
        const id = sequence * 2 ** PASSAGE_BITS + firstIndex + index
        database.run("INSERT INTO knowledge_passage (id, page, start, text) VALUES (?, ?, ?, ?)", id, page, start, text)
        database.run("INSERT INTO knowledge_index (rowid, title, text) VALUES (?, ?, ?)", id, words, toIndexText(text))
      }
    })
  }

  /** Returns whether there is more to merge. */
  function mergeIndex(pages: number) {
    const countChanges = () => database.get<{ count: number }>("SELECT total_changes() AS count")?.count ?? 0
    const before = countChanges()
    database.run("INSERT INTO knowledge_index (knowledge_index, rank) VALUES ('merge', ?)", pages)
    // The statement itself counts as one.
    return countChanges() - before > 1
  }

  return {
    bases: () => database.all<{ id: string; name: string }>("SELECT id, name FROM knowledge_base ORDER BY rowid"),

    requireBase(id: string) {
      if (!database.get("SELECT 1 FROM knowledge_base WHERE id = ?", id))
        throw new HttpError("not_found", messageText("local.noBase"))
      return id
    },

    /** Newest uploads first. Within an upload, files keep their order, although each one has its own request. */
    list: (baseID: string | null, { offset, limit }: { offset: number; limit: number }) =>
      database.all<Document>(
        `WITH step AS (
           SELECT sequence AS place, base_id AS base,
             unixepoch(created_at) - lag(unixepoch(created_at), 1, 0) OVER (ORDER BY sequence) > ${PAUSE_S} AS begins
           FROM knowledge_document WHERE base_id IS ?
         ), batch AS (SELECT place, sum(begins) OVER (ORDER BY place) AS number FROM step)
         ${SELECT} JOIN batch ON place = sequence ORDER BY number DESC, sequence LIMIT ? OFFSET ?`,
        baseID,
        limit,
        offset
      ),

    count: (baseID: string) =>
      database.get<{ total: number }>("SELECT count(*) AS total FROM knowledge_document WHERE base_id = ?", baseID)
        ?.total ?? 0,

    /** The number of documents that are not searchable yet. */
    countWaiting: (baseIDs: readonly string[]) =>
      database.get<{ total: number }>(
        `SELECT count(*) AS total FROM knowledge_document
         WHERE status IS NULL AND base_id IN (SELECT value FROM json_each(?))`,
        JSON.stringify(baseIDs)
      )?.total ?? 0,

    find,
    get,

    /** Empty unless the document was parsed successfully. */
    text({ sequence, status }: Document) {
      const sql = `SELECT text FROM knowledge_passage WHERE id ${IS_IN_DOCUMENT} ORDER BY id`
      const passages = status === "success" ? database.all<{ text: string }>(sql, { sequence }) : []
      return passages.map(({ text }) => text).join("")
    },

    /**
     * The same content is stored only once. A document that failed is parsed again, also if its name comes with new
     * content: users replace a scan by a copy with recognised text.
     */
    add: (baseID: string | null, files: readonly NewDocument[]) =>
      database.transaction(() =>
        files.map((file): { id: string; replacedHash?: string } => {
          const { name, hash, size } = file
          const known =
            database.get<Document>(`${SELECT} WHERE base_id IS ? AND hash = ?`, baseID, hash) ??
            // `base_id = NULL` is never true, so this doesn't replace files of conversations, which must not change.
            database.get<Document>(`${SELECT} WHERE base_id = ? AND name = ? AND status = 'failed'`, baseID, name)
          if (!known) return { id: insert(baseID, file) }
          if (known.status !== "failed") return { id: known.id }
          database.run(
            `UPDATE knowledge_document SET name = ?, hash = ?, size = ?, status = NULL, message = NULL, attempts = 0
             WHERE id = ?`,
            name,
            hash,
            size,
            known.id
          )
          return { id: known.id, replacedHash: known.hash }
        })
      ),

    /** Adds files whose documents were lost with the database. */
    restore: (files: readonly NewDocument[]) =>
      database.transaction(() => {
        const base = database.get<{ id: string }>("SELECT id FROM knowledge_base ORDER BY rowid LIMIT 1")
        for (const file of files) insert(base?.id ?? null, file)
      }),

    /** Those that an earlier version has parsed come last: they are searchable, or a better reader may understand them. */
    nextToParse: () =>
      database.get<Document>(
        `${SELECT} WHERE status IS NULL OR reader < ${READER_VERSION}
         ORDER BY status IS NOT NULL, sequence LIMIT 1`
      ),

    setAttempts: ({ id }: Document, count: number) =>
      void database.run("UPDATE knowledge_document SET attempts = ? WHERE id = ?", count, id),

    /**
     * The document becomes searchable when all passages are stored. Passages of an interrupted attempt are removed
     * first.
     */
    async storeParsed(document: Document, { passages, work, notice }: ParsedDocument) {
      if (hasNewContent(document)) return
      const title = work.title ?? nameOf(document.name)
      removePassages(document)
      for (let at = 0; at < passages.length; at += BATCH) {
        addPassages(document, title, passages.slice(at, at + BATCH), at)
        await setImmediate()
      }
      const { changes } = database.run(
        `UPDATE knowledge_document SET status = 'success', message = ?, work = ?, reader = ${READER_VERSION}, attempts = 0
         WHERE id = ?`,
        notice ?? null,
        JSON.stringify(work),
        document.id
      )
      // The document was removed meanwhile. Its sequence number may be reused, so its passages have to go.
      if (changes === 0) removePassages(document)
    },

    /** `hasText` is false if what an earlier version took for the text is none. */
    storeFailure(document: Document, message: string, hasText = true) {
      if (hasNewContent(document)) return
      // It could only not be read again, so the document stays searchable.
      if (document.status === "success" && hasText) {
        const sql = `UPDATE knowledge_document SET reader = ${READER_VERSION}, attempts = 0 WHERE id = ?`
        return void database.run(sql, document.id)
      }
      removePassages(document)
      database.run(
        `UPDATE knowledge_document SET status = 'failed', message = ?, reader = ${READER_VERSION}, attempts = 0
         WHERE id = ?`,
        message,
        document.id
      )
    },

    /** Returns the removed document. */
    remove(id: string) {
      const document = get(id)
      database.transaction(() => {
        removePassages(document)
        database.run("DELETE FROM knowledge_document WHERE id = ?", id)
      })
      return document
    },

    /**
     * Removes the words of removed documents, which stay in the index until it is merged. For 20,000 passages, this takes
     * half a second, in steps that don't hold up a search.
     */
    async forgetWords() {
      // A negative number of pages starts a merge of the whole index, and positive ones continue it.
      for (let pages = -MERGED_PAGES; mergeIndex(pages); pages = MERGED_PAGES) await setImmediate()
    },

    /** The names of all stored files, by hash. */
    fileNames: () =>
      new Map(
        database
          .all<Pick<Document, "hash" | "name">>("SELECT hash, name FROM knowledge_document")
          .map(({ hash, name }) => [hash, name])
      )
  }
}

export function workOf({ name, work }: Pick<Document, "name" | "work">) {
  const declared: Work = JSON.parse(work ?? "{}")
  return { ...declared, title: declared.title ?? nameOf(name), isTitled: declared.title !== undefined }
}

/** Returns a file name without its extension. */
export const nameOf = (fileName: string) => parsePath(fileName).name
