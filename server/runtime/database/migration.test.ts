import { SqliteClient } from "@effect/sql-sqlite-node"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { SqlClient } from "effect/sql"
import { migrate } from "#server/runtime/database/migration.ts"

const times = "time_created integer NOT NULL, time_updated integer NOT NULL"

/** The tables of the first version, with one conversation. */
const firstVersion = `
  CREATE TABLE project (id text PRIMARY KEY, worktree text NOT NULL, vcs text, name text, icon_url text, icon_color text,
    ${times}, time_initialized integer, sandboxes text NOT NULL);
  CREATE TABLE session (id text PRIMARY KEY, project_id text NOT NULL, parent_id text, slug text NOT NULL,
    directory text NOT NULL, title text NOT NULL, version text NOT NULL, share_url text, summary_additions integer,
    summary_deletions integer, summary_files integer, summary_diffs text, revert text, permission text, ${times},
    time_compacting integer, time_archived integer, CONSTRAINT fk_session_project_id_project_id_fk
    FOREIGN KEY (project_id) REFERENCES project (id) ON DELETE CASCADE);
  CREATE TABLE message (id text PRIMARY KEY, session_id text NOT NULL, ${times}, data text NOT NULL,
    FOREIGN KEY (session_id) REFERENCES session (id) ON DELETE CASCADE);
  CREATE TABLE part (id text PRIMARY KEY, message_id text NOT NULL, session_id text NOT NULL, ${times},
    data text NOT NULL, FOREIGN KEY (message_id) REFERENCES message (id) ON DELETE CASCADE);
  CREATE TABLE permission (project_id text PRIMARY KEY, ${times}, data text NOT NULL);
  CREATE INDEX message_session_idx ON message (session_id);

  INSERT INTO project VALUES ('p', '/纸', 'git', '论文', NULL, NULL, 1, 1, NULL, '[]');
  INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
    VALUES ('s', 'p', 's', '/纸', '第一章', '1', 1, 2), ('empty', 'p', 'e', '/纸', '', '1', 1, 2);
  INSERT INTO message VALUES ('m1', 's', 1, 1, '{"role":"user","cost":9}'),
    ('m2', 's', 1, 1, '{"role":"assistant","cost":0.5,"tokens":{"input":10,"output":2,"reasoning":1,"cache":{"write":4}}}'),
    ('m3', 's', 1, 1, '{"role":"assistant","cost":0.25,"tokens":{"input":5,"output":1,"reasoning":0,"cache":{"read":3}}}');
  INSERT INTO part VALUES ('t', 'm2', 's', 1, 1, '{"type":"text","text":"你好"}');
  INSERT INTO permission VALUES ('p', 1, 1, '[]')`

/** Tables that later versions added, before the format of the event log changed. */
const laterTables = `
  CREATE TABLE session_entry (id text PRIMARY KEY, session_id text REFERENCES session (id) ON DELETE CASCADE);
  CREATE TABLE workspace (id text PRIMARY KEY, type text NOT NULL, branch text, directory text, extra text,
    project_id text NOT NULL REFERENCES project (id) ON DELETE CASCADE);
  CREATE TABLE project_directory (project_id text NOT NULL REFERENCES project (id) ON DELETE CASCADE,
    directory text NOT NULL, type text, time_created integer NOT NULL);
  CREATE TABLE event (id text PRIMARY KEY, aggregate_id text, seq integer, type text, data text);
  ALTER TABLE session ADD COLUMN workspace_id text;
  INSERT INTO session_entry VALUES ('e', 's');
  INSERT INTO workspace VALUES ('w', 'git', NULL, NULL, NULL, 'p');
  INSERT INTO project_directory VALUES ('p', '/纸', NULL, 1), ('p', '/纸', NULL, 2), ('p', '/墨', NULL, 3);
  INSERT INTO event VALUES ('e1', 's', 0, 'x', '{}'), ('e2', 's', 0, 'x', '{}');
  UPDATE session SET workspace_id = 'w'`

/** Creates a database with these statements, migrates it and runs `look`. */
const migrated = <A, E>(statements: readonly string[], look: (db: SqlClient.SqlClient) => Effect.Effect<A, E>) =>
  SqlClient.SqlClient.use((db) =>
    Effect.gen(function* () {
      for (const statement of statements.join(";").split(";")) if (statement.trim()) yield* db.unsafe(statement)
      yield* migrate(db)
      return yield* look(db)
    })
  ).pipe(Effect.provide(SqliteClient.layer({ filename: ":memory:" })))

const columns = (db: SqlClient.SqlClient) => db`
  SELECT t.name AS "table", c.name, lower(c.type) AS type, c."notnull", c.pk
  FROM sqlite_master t, pragma_table_info(t.name) c WHERE t.type = 'table' ORDER BY 1, 2`
const indexes = (db: SqlClient.SqlClient) => db`
  SELECT name, sql FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL ORDER BY name`

describe("a database of an older version", () => {
  it.effect.each([
    ["the first", [firstVersion]],
    ["one from before the new event log", [firstVersion, laterTables]]
  ] as const)("gets the current tables and keeps its conversations: %s", ([, statements]) =>
    Effect.gen(function* () {
      const fresh = yield* migrated([], (db) => Effect.all([columns(db), indexes(db)]))
      yield* migrated(
        statements,
        Effect.fnUntraced(function* (db) {
          assert.deepStrictEqual(yield* Effect.all([columns(db), indexes(db)]), fresh)
          assert.deepStrictEqual(yield* db`PRAGMA foreign_key_check`, [])
          assert.deepStrictEqual(
            yield* db`
              SELECT id, title, workspace_id, cost, tokens_input AS input, tokens_output AS output,
                tokens_reasoning AS reasoning, tokens_cache_read AS read, tokens_cache_write AS write
              FROM session ORDER BY id DESC`,
            [
              {
                id: "s",
                title: "第一章",
                workspace_id: null,
                cost: 0.75,
                input: 15,
                output: 3,
                reasoning: 1,
                read: 3,
                write: 4
              },
              {
                id: "empty",
                title: "",
                workspace_id: null,
                cost: 0,
                input: 0,
                output: 0,
                reasoning: 0,
                read: 0,
                write: 0
              }
            ]
          )
          // Folders with conversations are trusted.
          assert.deepStrictEqual(yield* db`SELECT directory, reach, settings FROM trusted_folder`, [
            { directory: "/纸", reach: "project", settings: null }
          ])
          assert.deepStrictEqual(yield* db`SELECT id, data FROM part`, [
            { id: "t", data: '{"type":"text","text":"你好"}' }
          ])
          assert.deepStrictEqual(
            yield* db`SELECT directory, time_created AS time FROM project_directory`,
            statements.length > 1
              ? [
                  { directory: "/纸", time: 1 },
                  { directory: "/墨", time: 3 }
                ]
              : []
          )
        })
      )
    })
  )
})

it.effect.each([
  ["by name", "DROP TABLE session_input", ""],
  ["only in the structure of the tables", "DELETE FROM migration", ""],
  [
    "by name in the table of an earlier tool",
    "DELETE FROM migration; DROP TABLE session_input; CREATE TABLE old_migrations (name text, created_at integer)",
    "INSERT INTO old_migrations (name) VALUES ('20260604172448_event_sourced_session_input'), (NULL)"
  ],
  [
    "by time in the table of an earlier tool",
    "DELETE FROM migration; DROP TABLE session_input; CREATE TABLE old_migrations (created_at integer)",
    `INSERT INTO old_migrations VALUES (${Date.UTC(2026, 5, 4, 17, 24, 48, 300)}), (5), (NULL)`
  ]
])("doesn't repeat migrations that are recorded %s", ([, ...records]) =>
  migrated([], (db) =>
    Effect.gen(function* () {
      const statements = [
        "INSERT INTO migration VALUES ('20260701000000_unknown_here', 1)",
        "ALTER TABLE event ADD COLUMN added_later text",
        "INSERT INTO event VALUES ('e', 's', 0, 'x.1', '{}', 'kept')",
        ...records.flatMap((record) => record.split(";"))
      ]
      for (const statement of statements) if (statement !== "") yield* db.unsafe(statement)
      yield* migrate(db)
      assert.deepStrictEqual(yield* db`SELECT id, added_later FROM event`, [{ id: "e", added_later: "kept" }])
    })
  )
)

it.effect("a lost record of the migrations doesn't make the server trust any folder", () =>
  Effect.gen(function* () {
    const trusted =
      "CREATE TABLE trusted_folder (directory text PRIMARY KEY, reach text NOT NULL, time_created integer)"
    assert.deepStrictEqual(yield* migrated([firstVersion, trusted], (db) => db`SELECT * FROM trusted_folder`), [])
  })
)
