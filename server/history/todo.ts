import { Clock, Context, Effect, Layer } from "effect"
import { Event } from "#common/records/event.ts"
import type { Todo } from "#common/records/session.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

interface TodoList {
  readonly sessionID: string
  readonly todos: readonly Todo[]
}

/** The todo list that the agent keeps for a session. */
export class SessionTodo extends Context.Service<
  SessionTodo,
  {
    /** Replaces the whole list. */
    readonly update: (list: TodoList) => Effect.Effect<void>
    readonly get: (sessionID: string) => Effect.Effect<readonly Todo[]>
  }
>()("@kestrune/SessionTodo") {
  static readonly layer = Layer.effect(SessionTodo, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionTodo,
    layer: SessionTodo.layer,
    dependencies: [Database.node, EventV2Bridge.node]
  })
}

function* make() {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  return SessionTodo.of(makeTodoTable(db, (list) => events.publish(Event.TodoUpdated, list)))
}

/** Reads and writes todo lists in the database. `announce` is called after each change. */
export function makeTodoTable(
  db: Database["Service"]["db"],
  announce: (list: TodoList) => Effect.Effect<unknown>
): SessionTodo["Service"] {
  const replace = Effect.fnUntraced(function* ({ sessionID, todos }: TodoList) {
    yield* db`DELETE FROM todo WHERE session_id = ${sessionID}`
    const now = yield* Clock.currentTimeMillis
    yield* db`
      INSERT INTO todo (session_id, content, status, priority, position, time_created, time_updated)
      SELECT ${sessionID}, value ->> 'content', value ->> 'status', value ->> 'priority', key, ${now}, ${now}
      FROM json_each(${JSON.stringify(todos)})`
  }, db.withTransaction)

  return {
    update: Effect.fn("Todo.update")(function* (list) {
      yield* replace(list)
      yield* announce(list)
    }, Effect.orDie),
    get: Effect.fn("Todo.get")(
      (sessionID) => db<Todo>`
        SELECT content, status, priority FROM todo WHERE session_id = ${sessionID} ORDER BY position`,
      Effect.orDie
    )
  }
}
