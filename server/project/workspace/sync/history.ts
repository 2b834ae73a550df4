// Takes over what another server has stored since the two last spoke.

import { Effect } from "effect"
import { type SqlClient } from "effect/sql"
import { isRecord } from "#common/json.ts"
import { type HistoryEvent, type Workspace } from "#common/workspace.ts"
import { askForText, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { type EventBus } from "#server/runtime/event/event.ts"
import { WorkspaceRef } from "#server/runtime/instance/instance.ts"

export const syncHistory = Effect.fn("Workspace.syncHistory")(
  function* (
    { db, events }: { readonly db: SqlClient.SqlClient; readonly events: EventBus },
    { id: workspaceID, projectID }: Workspace,
    target: RemoteTarget
  ) {
    const known = yield* Effect.orDie(db<{ id: string; seq: number }>`
    SELECT session.id, seq FROM session JOIN event_sequence ON aggregate_id = session.id
    WHERE workspace_id = ${workspaceID}`)
    const body = Object.fromEntries(known.map(({ id, seq }) => [id, seq]))
    const answer = yield* askForText(target, { path: "/sync/history", body }, "Workspace history HTTP failure: ")
    const history = JSON.parse(answer) as ReadonlyArray<HistoryEvent>

    // The other server has conversations of other projects too.
    const foreign = new Set(
      history.filter(({ seq, data }) => seq === 0 && projectOf(data) !== projectID).map((event) => event.aggregate_id)
    )
    for (const { id, aggregate_id: aggregateID, seq, type, data } of history) {
      if (foreign.has(aggregateID)) continue
      yield* events.replay({ id, aggregateID, seq, type, data }, { publish: true, ownerID: workspaceID })
    }
  },
  (syncing, _, { id }) => Effect.provideService(syncing, WorkspaceRef, id)
)

const projectOf = ({ info }: HistoryEvent["data"]) => (isRecord(info) ? info["projectID"] : undefined)
