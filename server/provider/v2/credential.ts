// Stores the user's credentials in the database, one for each integration.

import { Clock, Context, Effect, Layer, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import { CredentialValue, OAuthCredential } from "#common/records/v2/provider.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface CredentialInfo {
  readonly id: string
  readonly integrationID: string
  readonly label: string
  readonly value: CredentialValue
}

/** Lists are sorted by age, oldest first. */
export class Credential extends Context.Service<
  Credential,
  {
    readonly all: () => Effect.Effect<readonly CredentialInfo[]>
    readonly list: (integrationID: string) => Effect.Effect<readonly CredentialInfo[]>
    readonly get: (id: string) => Effect.Effect<CredentialInfo | undefined>
    /** Replaces the integration's existing credentials. */
    readonly create: (input: {
      readonly integrationID: string
      readonly label?: string | undefined
      readonly value: CredentialValue
    }) => Effect.Effect<CredentialInfo>
    /**
     * Fields left out keep their values, and an unknown ID changes nothing and doesn't fail.
     */
    readonly update: (
      id: string,
      change: { readonly label?: string; readonly value?: CredentialValue }
    ) => Effect.Effect<void>
    readonly remove: (id: string) => Effect.Effect<void>
  }
>()("@kestrune/v2/Credential") {
  static readonly layer = Layer.effect(Credential, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: Credential,
    layer: Credential.layer,
    dependencies: [Database.node]
  })
}

function* make() {
  const { db } = yield* Database
  // Credentials created in the same millisecond have equal times; rowid then keeps them in a fixed
  // order.
  const order = db`ORDER BY time_created, rowid`
  // Ends in a condition so that list and get can append theirs with AND. Rows without an
  // integration are left out, because decodeRows requires a string there and one such row would
  // fail the whole read.
  const selectCredentials = db`SELECT id, integration_id, label, value FROM credential WHERE integration_id IS NOT NULL`
  // Callers see no typed errors: a failed query and an undecodable row both become defects. Rows
  // are decoded together, so one bad row fails the whole list.
  const read = (rows: Effect.Effect<readonly unknown[], unknown>) =>
    Effect.flatMap(Effect.orDie(rows), decodeRows).pipe(
      // The decoder's own error would contain the credential.
      Effect.catch(() => Effect.die(new Error("A stored credential cannot be read"))),
      Effect.map((found) => found.map(({ integration_id: integrationID, ...row }) => ({ ...row, integrationID })))
    )

  return Credential.of({
    all: Effect.fn("Credential.all")(() => read(db`${selectCredentials} ${order}`)),
    list: Effect.fn("Credential.list")((integrationID) =>
      read(db`${selectCredentials} AND integration_id = ${integrationID} ${order}`)
    ),
    get: Effect.fn("Credential.get")((id) =>
      Effect.map(read(db`${selectCredentials} AND id = ${id}`), ([found]) => found)
    ),

    create: Effect.fn("Credential.create")(function* ({ integrationID, label = "default", value }) {
      const id = generateID("credential")
      const time_created = yield* Clock.currentTimeMillis
      // Encoding happens before the transaction, so a value that doesn't fit the schema throws
      // while the old credential is still there.
      const row = { id, integration_id: integrationID, label, value: encode(value), time_created }
      // Both statements share a transaction: if the insert fails, the deletion is rolled back and
      // the user keeps the old credential.
      yield* db`DELETE FROM credential WHERE integration_id = ${integrationID}`.pipe(
        Effect.andThen(db`INSERT INTO credential ${db.insert(row)}`),
        db.withTransaction,
        Effect.orDie
      )
      return { id, integrationID, label, value }
    }),

    update: Effect.fn("Credential.update")(function* (id, { label, value }) {
      if (label === undefined && value === undefined) return
      // Null stands for no change, as coalesce takes the first value that isn't null. With only
      // the label "Work" given, the label becomes "Work" and the value column is set to itself. An
      // empty label isn't null, so it is stored.
      const text = value === undefined ? null : encode(value)
      yield* db`UPDATE credential SET label = coalesce(${label ?? null}, label), value = coalesce(${text}, value)
        WHERE id = ${id}`.pipe(db.withTransaction, Effect.orDie)
    }),

    remove: Effect.fn("Credential.remove")((id) =>
      db`DELETE FROM credential WHERE id = ${id}`.pipe(db.withTransaction, Effect.orDie, Effect.asVoid)
    )
  })
}

/** Validates a credential from a plugin. The error must not contain it. */
export const decodeOAuth = (value: unknown) =>
  Schema.decodeUnknownEffect(OAuthCredential)(value).pipe(
    Effect.mapError(() => new Error("The sign-in gave something that is no credential"))
  )

const encode = Schema.encodeSync(Schema.fromJsonString(CredentialValue))
/**
 * The value column holds JSON text, which is parsed and checked in the same step as the row.
 */
const decodeRows = Schema.decodeUnknownEffect(
  Schema.Array(
    Schema.Struct({
      id: Schema.String,
      integration_id: Schema.String,
      label: Schema.String,
      value: Schema.fromJsonString(CredentialValue)
    })
  )
)
