// Stores the known directories of each project: its clones, working trees and copies.

import { Clock, Context, Effect, Layer } from "effect"
import type { ProjectDirectory } from "#common/records/project.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface Entry {
  readonly projectID: string
  readonly directory: string
}

interface NewEntry extends Entry {
  readonly strategy?: string | undefined
  /** Whether an existing entry gets the new strategy. It keeps its own by default. */
  readonly behavior?: "ignore" | "replace"
}

/** Writes join the transaction of the caller, and return whether they changed anything. */
export class ProjectDirectories extends Context.Service<
  ProjectDirectories,
  {
    readonly create: (entry: NewEntry) => Effect.Effect<boolean>
    readonly remove: (entry: Entry) => Effect.Effect<boolean>
    /** Newest first. */
    readonly list: (projectID: string) => Effect.Effect<readonly ProjectDirectory[]>
    readonly get: (entry: Entry) => Effect.Effect<ProjectDirectory | undefined>
    /** Returns the project for which a directory was registered last. */
    readonly projectOf: (directory: string) => Effect.Effect<string | undefined>
  }
>()("@kestrune/ProjectDirectories") {
  static readonly layer = Layer.effect(ProjectDirectories, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: ProjectDirectories,
    layer: ProjectDirectories.layer,
    dependencies: [Database.node]
  })
}

function* make() {
  const { db } = yield* Database

  const list = Effect.fn("ProjectDirectories.list")(function* (projectID: string) {
    const rows = yield* db<{ directory: string; strategy: string | null }>`
      SELECT directory, strategy FROM project_directory WHERE project_id = ${projectID}
      ORDER BY time_created DESC, directory`
    return rows.map(({ directory, strategy }) => ({ directory, ...(strategy !== null && { strategy }) }))
  }, Effect.orDie)

  return ProjectDirectories.of({
    create: Effect.fn("ProjectDirectories.create")(
      function* ({ projectID, directory, strategy, behavior }) {
        const changed = yield* db`
          INSERT INTO project_directory (project_id, directory, strategy, time_created)
          VALUES (${projectID}, ${directory}, ${strategy ?? null}, ${yield* Clock.currentTimeMillis})
          ON CONFLICT DO UPDATE SET strategy = excluded.strategy
          WHERE ${Number(behavior === "replace")} AND strategy IS NOT excluded.strategy RETURNING 1`
        return changed.length > 0
      },
      db.withTransaction,
      Effect.orDie
    ),
    remove: Effect.fn("ProjectDirectories.remove")(
      function* ({ projectID, directory }) {
        const removed = yield* db`
          DELETE FROM project_directory WHERE project_id = ${projectID} AND directory = ${directory} RETURNING 1`
        return removed.length > 0
      },
      db.withTransaction,
      Effect.orDie
    ),
    list,
    get: Effect.fn("ProjectDirectories.get")(function* ({ projectID, directory }) {
      return (yield* list(projectID)).find((entry) => entry.directory === directory)
    }),
    projectOf: Effect.fn("ProjectDirectories.projectOf")(function* (directory) {
      const [row] = yield* db<{ project_id: string }>`
        SELECT project_id FROM project_directory WHERE directory = ${directory} ORDER BY time_created DESC LIMIT 1`
      return row?.project_id
    }, Effect.orDie)
  })
}
