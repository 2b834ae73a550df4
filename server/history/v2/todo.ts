import { Context, Effect, Layer } from "effect"
import { Event } from "#common/records/event.ts"
import { makeTodoTable, type SessionTodo } from "#server/history/todo.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

/** The todo lists of the first runtime, with events that carry the location. */
export class SessionTodoV2 extends Context.Service<SessionTodoV2, SessionTodo["Service"]>()(
  "@kestrune/v2/SessionTodo"
) {
  static readonly layer = Layer.effect(SessionTodoV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SessionTodoV2,
    layer: SessionTodoV2.layer,
    dependencies: [Database.node, EventV2.node, Location.node]
  })
}

function* make() {
  const { db } = yield* Database
  const events = yield* EventV2
  const location = yield* Location
  return SessionTodoV2.of(makeTodoTable(db, (list) => events.publish(Event.TodoUpdated, list, { location })))
}
