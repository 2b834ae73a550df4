// The desktop app creates a folder for each conversation without a project. These folders move together with the
// database: to another computer, or when the user first signs in. The conversations then follow them.

import { existsSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { withSlashes } from "#server/runtime/file/path.ts"

/** `ownFolders` is where the app creates these folders now. */
export const followMovedFolders = (db: SqlClient.SqlClient, ownFolders: string) =>
  Effect.gen(function* () {
    const known = yield* db<{ directory: string }>`SELECT DISTINCT directory FROM session`
    for (const { directory } of known) {
      // The other computer may have had another system.
      const name = /[/\\]workspaces[/\\]([\w-]+)$/.exec(directory)?.[1]
      if (name === undefined) continue
      const present = join(ownFolders, name)
      if (present === directory || existsSync(directory) || !existsSync(present)) continue
      const path = withSlashes(present).replace(/^\//, "")
      yield* db`UPDATE session SET ${db.update({ directory: present, path })} WHERE directory = ${directory}`
      yield* Effect.logInfo("a conversation follows its folder", { from: directory, to: present })
    }
  }).pipe(db.withTransaction)
