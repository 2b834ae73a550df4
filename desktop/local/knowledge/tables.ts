/*
 * Defines the SQL for documents, their passages and the full-text index over them. A passage's id
 * is also its rowid in the index, and shifting it right by `PASSAGE_BITS` gives the document's
 * sequence. Passage 5 of document 3 has the id 3 × 1048576 + 5 = 3145733. The number of a passage
 * must therefore stay below 1048576, or its id would run into those of the next document.
 */
import type { Migration } from "#desktop/local/storage/database.ts"

/** The lowest bits of a passage's id are its number in the document, and the others are the document's sequence. */
export const PASSAGE_BITS = 20

/**
 * The order matters, as the later entries alter a table that the first creates. SQLite treats
 * nulls in a unique index as different, so `coalesce` is what stops the same file from being
 * stored twice without a base. Files other than PDFs get `{}` as their work, because null would
 * mean that it is still to be read. Old rows start with reader 0 and get their attempts back, so
 * that earlier tries don't count against parsing them again.
 */
export const KNOWLEDGE_MIGRATIONS: readonly Migration[] = [
  {
    name: "knowledge",
    sql: `
      CREATE TABLE knowledge_base (id TEXT PRIMARY KEY, name TEXT NOT NULL) STRICT;
      INSERT INTO knowledge_base VALUES ('my-knowledge', '我的知识库');

      CREATE TABLE knowledge_document (
        sequence INTEGER PRIMARY KEY,
        id TEXT NOT NULL UNIQUE,
        -- Null for a file that was uploaded to a conversation.
        base_id TEXT REFERENCES knowledge_base,
        -- The file's name.
        name TEXT NOT NULL,
        -- The SHA-256 of the content, which is also the name of the stored file.
        hash TEXT NOT NULL,
        size INTEGER NOT NULL,
        created_at TEXT NOT NULL,
        -- How often parsing was started. Limits the retries of a file that crashes the process.
        attempts INTEGER NOT NULL DEFAULT 0,
        -- Null until the document has been parsed.
        status TEXT CHECK (status IN ('success', 'failed')),
        message TEXT
      ) STRICT;
      CREATE UNIQUE INDEX knowledge_document_content ON knowledge_document (coalesce(base_id, ''), hash);

      -- The id contains the document's sequence, and in the lowest 20 bits the number of the passage. So the search
      -- gets the document from the id of a passage, without a join.
      CREATE TABLE knowledge_passage (
        id INTEGER PRIMARY KEY,
        page INTEGER,
        -- The offset in the document's text, in UTF-16 code units. Joined, the passages are that text.
        start INTEGER NOT NULL,
        text TEXT NOT NULL
      ) STRICT;

      -- A contentless index of the passages, with blanks around each Chinese character.
      CREATE VIRTUAL TABLE knowledge_index USING fts5 (
        title, text, content='', contentless_delete=1, tokenize='porter unicode61'
      );
    `
  },
  {
    name: "knowledge works",
    sql: `
      -- The file's metadata about the work in it, as JSON. Null until it has been read, which can be after the text.
      ALTER TABLE knowledge_document ADD work TEXT;
      UPDATE knowledge_document SET work = '{}' WHERE name NOT LIKE '%.pdf';
      UPDATE knowledge_document SET attempts = 0 WHERE status = 'success';
    `
  },
  {
    name: "knowledge reader",
    sql: `
      -- The version of the reader that has parsed the document. Until it is parsed again, the old text and metadata are
      -- shown.
      ALTER TABLE knowledge_document ADD reader INTEGER NOT NULL DEFAULT 0;
      UPDATE knowledge_document SET attempts = 0 WHERE status = 'success';
    `
  }
]

/** Has all documents read again, which fills the search index. */
export const KNOWLEDGE_REPAIR = `
  UPDATE knowledge_document SET reader = 0, attempts = 0 WHERE status = 'success';
`
