/*
 * Holds the SQL schema for LaTeX projects as a list of named migrations, plus one repair statement
 * that runs apart from them. Files, proposals, import marks and encodings all hang off a project
 * through foreign keys, directly or by way of a file, so removing a project row clears everything
 * below it. The repair covers the opposite case, live files whose project row is gone. It inserts
 * one project per missing id and reuses that id, so the files belong to a project again without
 * being changed.
 */
import type { Migration } from "#desktop/local/storage/database.ts"

/**
 * The cascades work only while SQLite's foreign_keys setting is on, and only for a real DELETE;
 * setting deleted_at leaves the dependent rows in place. The path index covers live files only:
 * once a.tex has a deleted_at, another a.tex can be created in the project, but two live ones
 * fail. The CHECK on new_path demands exactly one of new_path and file_id, so a proposal with both
 * or neither is refused.
 */
export const LATEX_MIGRATIONS: readonly Migration[] = [
  {
    name: "latex-projects",
    sql: `
      CREATE TABLE latex_project (
        id TEXT PRIMARY KEY,
        title TEXT NOT NULL,
        engine TEXT NOT NULL,
        main_file TEXT NOT NULL,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        deleted_at TEXT
      ) STRICT;

      -- Large columns come last, so that SQLite doesn't have to read them for a list.
      CREATE TABLE latex_file (
        id TEXT PRIMARY KEY,
        project_id TEXT NOT NULL REFERENCES latex_project ON DELETE CASCADE,
        path TEXT NOT NULL,
        kind TEXT NOT NULL CHECK (kind IN ('text', 'asset', 'directory')),
        version INTEGER NOT NULL,
        updated_at TEXT NOT NULL,
        deleted_at TEXT,
        content BLOB NOT NULL,
        -- The encoded Yjs document. Null until an editor has opened the file.
        state BLOB
      ) STRICT;
      CREATE INDEX latex_file_project ON latex_file (project_id);
      CREATE UNIQUE INDEX latex_file_path ON latex_file (project_id, path) WHERE deleted_at IS NULL;

      CREATE TABLE latex_proposal (
        sequence INTEGER PRIMARY KEY,
        id TEXT NOT NULL UNIQUE,
        project_id TEXT NOT NULL REFERENCES latex_project ON DELETE CASCADE,
        batch_id TEXT NOT NULL,
        -- Distinguishes a repeated request from a different one with the same id.
        request_hash TEXT NOT NULL,
        status TEXT NOT NULL CHECK (status IN ('pending', 'accepted', 'rejected', 'stale', 'withdrawn')),
        -- An edit refers to its file by id, so the file can be renamed. Only a new file has a path.
        file_id TEXT REFERENCES latex_file ON DELETE CASCADE,
        new_path TEXT CHECK ((new_path IS NULL) <> (file_id IS NULL)),
        expected_version INTEGER,
        rationale TEXT NOT NULL,
        -- JSON: the offsets, the old text and its anchors.
        place TEXT NOT NULL,
        new_text BLOB NOT NULL
      ) STRICT;
      CREATE INDEX latex_proposal_batch ON latex_proposal (project_id, batch_id);
      CREATE INDEX latex_proposal_file ON latex_proposal (file_id);
    `
  },
  {
    name: "latex-imports",
    sql: `
      -- Projects that are still being imported. They are hidden.
      CREATE TABLE latex_import (project_id TEXT PRIMARY KEY REFERENCES latex_project ON DELETE CASCADE) STRICT;
    `
  },
  {
    name: "latex-encodings",
    isCompatible: true,
    sql: `
      -- The encodings in which files have come. A file of pure ASCII has none, and neither has one of an earlier version.
      CREATE TABLE latex_encoding (
        file_id TEXT PRIMARY KEY REFERENCES latex_file ON DELETE CASCADE,
        encoding TEXT NOT NULL,
        -- Whether the document has declared it.
        is_as_declared INTEGER NOT NULL
      ) STRICT;
    `
  }
]

/** Gives files whose project was lost a new one. */
export const LATEX_REPAIR = `
  INSERT INTO latex_project (id, title, engine, main_file, created_at, updated_at)
  SELECT project_id, '找回的项目', 'xelatex',
    coalesce(
      min(CASE WHEN path = 'main.tex' THEN path END), min(CASE WHEN path LIKE '%.tex' THEN path END), 'main.tex'
    ),
    min(updated_at), max(updated_at)
  FROM latex_file WHERE deleted_at IS NULL AND project_id NOT IN (SELECT id FROM latex_project) GROUP BY project_id;
`
