import type { Migration } from "#desktop/local/storage/database.ts"

export const KNOWLEDGE_MIGRATIONS: readonly Migration[] = [
  {
    name: "knowledge",
    sql: `
      CREATE TABLE knowledge_base (id TEXT PRIMARY KEY, name TEXT NOT NULL) STRICT;
      INSERT INTO knowledge_base VALUES ('my-knowledge', '我的知识库');

      CREATE TABLE knowledge_document (
        sequence INTEGER PRIMARY KEY,
        id TEXT NOT NULL UNIQUE,
        -- An uploaded file belongs to none.
        base_id TEXT REFERENCES knowledge_base,
        -- The file's name.
        name TEXT NOT NULL,
        -- The SHA-256 of its bytes, which lie in a file of that name.
        hash TEXT NOT NULL,
        size INTEGER NOT NULL,
        created_at TEXT NOT NULL,
        -- How often it was begun to be parsed: a file that ends the process must not do so for ever.
        attempts INTEGER NOT NULL DEFAULT 0,
        -- These stay empty until it has been parsed.
        status TEXT CHECK (status IN ('success', 'failed')),
        message TEXT
      ) STRICT;
      CREATE UNIQUE INDEX knowledge_document_content ON knowledge_document (coalesce(base_id, ''), hash);

      -- The id is the document's sequence, and in the lowest 20 bits the passage's number: the search, which has only
      -- the id, knows the document without looking anything up.
      CREATE TABLE knowledge_passage (
        id INTEGER PRIMARY KEY,
        page INTEGER,
        -- In the document's text, in UTF-16 code units. The passages together are that text.
        start INTEGER NOT NULL,
        text TEXT NOT NULL
      ) STRICT;

      -- Holds no text of its own. Its rows are the passages, with their characters set apart.
      CREATE VIRTUAL TABLE knowledge_index USING fts5 (
        title, text, content='', contentless_delete=1, tokenize='porter unicode61'
      );
    `
  },
  {
    name: "knowledge works",
    sql: `
      -- What the file declares about the work in it, as JSON. Null until it has been read, also where the text has been.
      ALTER TABLE knowledge_document ADD work TEXT;
      UPDATE knowledge_document SET work = '{}' WHERE name NOT LIKE '%.pdf';
      UPDATE knowledge_document SET attempts = 0 WHERE status = 'success';
    `
  }
]
