// The server's SQLite database: one connection, shared by all fibers.

import { Context } from "effect"
import { SqlClient } from "effect/sql"
import { LayerNode } from "#server/runtime/layer-node.ts"

/**
 * `db` is a statement template (db`SELECT ...`) and holds `withTransaction`. Statements inside a transaction follow the
 * fiber. Never wait for a model, a process, the network or the user inside one: it holds back every other query.
 */
export class Database extends Context.Service<Database, { readonly db: SqlClient.SqlClient }>()("@kestrune/Database") {
  static readonly node = LayerNode.unbound(Database)
}
