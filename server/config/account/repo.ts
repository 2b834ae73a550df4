// Stores the console accounts of this computer, and which one is active.

import { Context, Effect, Layer, Schema } from "effect"
import type { SqlError } from "effect/sql"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class AccountRepoError extends Schema.TaggedError<AccountRepoError>()("AccountRepoError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export interface AccountRecord {
  readonly id: string
  readonly email: string
  /** The address of its console server. */
  readonly url: string
  readonly active_org_id: string | null
}

interface Tokens {
  readonly accessToken: string
  readonly refreshToken: string
  /** In epoch milliseconds. */
  readonly expiry?: number
}

interface AccountRow extends Omit<AccountRecord, "active_org_id"> {
  readonly access_token: string
  readonly refresh_token: string
  readonly token_expiry: number | null
}

export class AccountRepo extends Context.Service<
  AccountRepo,
  {
    readonly active: () => Effect.Effect<AccountRecord | undefined, AccountRepoError>
    /** `active_org_id` is always null here; see `active`. */
    readonly list: () => Effect.Effect<readonly AccountRecord[], AccountRepoError>
    readonly remove: (accountID: string) => Effect.Effect<void, AccountRepoError>
    readonly use: (accountID: string, orgID?: string) => Effect.Effect<void, AccountRepoError>
    readonly getRow: (accountID: string) => Effect.Effect<AccountRow | undefined, AccountRepoError>
    readonly persistToken: (tokens: Tokens & { readonly accountID: string }) => Effect.Effect<void, AccountRepoError>
    /** Stores an account and makes it the active one. */
    readonly persistAccount: (
      account: Tokens & { readonly orgID?: string } & Omit<AccountRecord, "active_org_id">
    ) => Effect.Effect<void, AccountRepoError>
  }
>()("@kestrune/AccountRepo") {
  static readonly layer = Layer.effect(AccountRepo, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: AccountRepo,
    layer: AccountRepo.layer,
    dependencies: [Database.node]
  })
}

function* make() {
  const { db } = yield* Database

  const use = (accountID: string, orgID: string | undefined) => db`
    INSERT INTO account_state (id, active_account_id, active_org_id) VALUES (1, ${accountID}, ${orgID ?? null})
    ON CONFLICT (id) DO UPDATE SET active_account_id = excluded.active_account_id, active_org_id = excluded.active_org_id`

  return AccountRepo.of({
    active: Effect.fn("AccountRepo.active")(() =>
      asRepoError(
        Effect.map(
          db<AccountRecord>`SELECT account.id, email, url, active_org_id
            FROM account JOIN account_state ON account.id = active_account_id`,
          ([active]) => active
        )
      )
    ),
    list: Effect.fn("AccountRepo.list")(() =>
      asRepoError(db<AccountRecord>`SELECT id, email, url, NULL AS active_org_id FROM account ORDER BY rowid`)
    ),
    remove: Effect.fn("AccountRepo.remove")((accountID) =>
      db`UPDATE account_state SET active_account_id = NULL, active_org_id = NULL
        WHERE active_account_id = ${accountID}`.pipe(
        Effect.andThen(db`DELETE FROM account WHERE id = ${accountID}`),
        db.withTransaction,
        asRepoError,
        Effect.asVoid
      )
    ),
    use: Effect.fn("AccountRepo.use")((accountID, orgID) =>
      use(accountID, orgID).pipe(db.withTransaction, asRepoError, Effect.asVoid)
    ),
    getRow: Effect.fn("AccountRepo.getRow")((accountID) =>
      asRepoError(Effect.map(db<AccountRow>`SELECT * FROM account WHERE id = ${accountID}`, ([row]) => row))
    ),
    persistToken: Effect.fn("AccountRepo.persistToken")(({ accountID, ...tokens }) =>
      db`UPDATE account SET ${db.update(toColumns(tokens))} WHERE id = ${accountID}`.pipe(
        db.withTransaction,
        asRepoError,
        Effect.asVoid
      )
    ),
    persistAccount: Effect.fn("AccountRepo.persistAccount")(({ id, email, url, orgID, ...tokens }) => {
      const columns = { email, url: normalizeServerURL(url), ...toColumns(tokens) }
      return db`INSERT INTO account ${db.insert({ id, ...columns })}
        ON CONFLICT (id) DO UPDATE SET ${db.update(columns)}`.pipe(
        Effect.andThen(use(id, orgID)),
        db.withTransaction,
        asRepoError,
        Effect.asVoid
      )
    })
  })
}

const toColumns = ({ accessToken, refreshToken, expiry }: Tokens) => ({
  access_token: accessToken,
  refresh_token: refreshToken,
  token_expiry: expiry ?? null
})

const asRepoError = Effect.mapError(
  (cause: SqlError.SqlError) => new AccountRepoError({ message: "Database operation failed", cause })
)

/** Removes the query and trailing slashes, so that paths can be appended and equal servers have equal addresses. */
export const normalizeServerURL = (url: string) =>
  url
    .trim()
    .replace(/[?#].*$/, "")
    .replace(/\/+$/, "")
