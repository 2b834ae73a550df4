// Manages sign-ins to console servers, web services that store organisations and their settings.

import { Clock, Context, Data, Duration, Effect, Layer } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ConsoleOrg } from "#common/records/console.ts"
import { AccountServiceError, type AccountTransportError, Console } from "#server/config/account/console.ts"
import {
  type AccountRecord,
  AccountRepo,
  type AccountRepoError,
  normalizeServerURL
} from "#server/config/account/repo.ts"
import type { FlockError } from "#server/runtime/file/directory-lock.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { currentToken } from "#server/runtime/rotating-token.ts"

/**
 * `poll` excludes `FlockError`, because it works with tokens it has just received and never goes
 * through `tokenOf`.
 */
type AccountError = AccountServiceError | AccountTransportError | AccountRepoError | FlockError

interface Login {
  /** Identifies the sign-in for the console. */
  readonly code: string
  /** The code that the user enters at `url`. */
  readonly user: string
  /**
   * Always an absolute http or https address, even if the console sent a relative one.
   */
  readonly url: string
  /**
   * The normalized address. `poll` sends its requests there and stores it with the account.
   */
  readonly server: string
  /** How long both codes are valid. */
  readonly expiry: Duration.Duration
  /** The interval between two polls. */
  readonly interval: Duration.Duration
}

/**
 * The states of a sign-in that the console can report. They are values rather than failures, so a
 * caller can keep polling. A failed request still fails the effect.
 */
type PollResult = Data.TaggedEnum<{
  PollSuccess: { readonly email: string }
  PollPending: {}
  PollSlow: {}
  PollExpired: {}
  PollDenied: {}
  PollError: { readonly cause: string }
}>
const PollResult = Data.taggedEnum<PollResult>()

interface RemoteConfig {
  readonly url: string
  readonly orgName: string
  readonly config: JsonRecord
}

/** Tokens are renewed this long before they expire, so that none expires during a request. */
const renewBeforeMs = 5 * 60_000

/**
 * Combines the console's requests with the stored accounts. Signing in takes two steps: `login`
 * returns the codes, and the caller passes that result to `poll` until it succeeds. Nothing is
 * stored before then.
 */
export class Account extends Context.Service<
  Account,
  {
    /** Starts a sign-in, which the user completes in a browser. */
    readonly login: (server: string) => Effect.Effect<Login, AccountServiceError | AccountTransportError>
    /** Checks the state of a sign-in. On success, the account and its first organisation become active. */
    readonly poll: (login: Login) => Effect.Effect<PollResult, Exclude<AccountError, FlockError>>
    /** Lists the organisations of all accounts whose console is reachable. */
    readonly orgs: () => Effect.Effect<readonly ConsoleOrg[], AccountRepoError>
    /**
     * Makes an organisation active, after asking the console whether the account belongs to it.
     */
    readonly use: (accountID: string, orgID: string) => Effect.Effect<void, AccountError>
    /** Returns the settings of the active organisation, or undefined if there is none. */
    readonly remoteConfig: (timeoutMs: number) => Effect.Effect<RemoteConfig | undefined, AccountError>
  }
>()("@kestrune/Account") {
  /**
   * `make` is a function declaration, so it already exists when this field is evaluated. The
   * constants below it are first read when a method runs.
   */
  static readonly layer = Layer.effect(Account, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: Account,
    layer: Account.layer,
    dependencies: [AccountRepo.node]
  })
}

function* make() {
  const repo = yield* AccountRepo

  // Reads the account's token and, if it expires soon, adds the effect that renews it. An unknown
  // account fails.
  const storedToken = Effect.fnUntraced(function* (accountID: string) {
    const row = yield* repo.getRow(accountID)
    if (row === undefined) return yield* new AccountServiceError({ message: "This account is not signed in" })
    // A token without an expiry counts as valid forever. One that ends in 60 s is due, as 60,000
    // is less than 300,000. One that ends in an hour is not.
    const isRunningOut = (row.token_expiry ?? Infinity) - (yield* Clock.currentTimeMillis) < renewBeforeMs
    const exchange = Effect.gen(function* () {
      const tokens = yield* toStoredTokens(yield* Console.refresh(row.url, row.refresh_token))
      // The answer also contains a new refresh token. Both are stored before the access token is
      // handed out, because the next renewal starts from the stored row.
      yield* repo.persistToken({ accountID, ...tokens })
      return tokens.accessToken
    })
    // `exchange` is only a description here. No request is sent unless `currentToken` runs it.
    return { token: row.access_token, exchange: isRunningOut ? exchange : undefined }
  })
  // The key contains the account's ID, which keeps the renewals of different accounts apart.
  // Concurrent callers for one account are expected to cause a single exchange.
  const tokenOf = (accountID: string) => currentToken(`account:${accountID}`, storedToken(accountID))

  // Two accounts can belong to the same organisation, so an entry is active only if both the
  // account and the organisation match.
  const orgsOf = Effect.fnUntraced(function* ({ id, email, url }: AccountRecord) {
    const active = yield* repo.active()
    const orgs = yield* Console.orgs(url, yield* tokenOf(id))
    return orgs.map((org): ConsoleOrg => ({
      accountID: id,
      email,
      url,
      orgID: org.id,
      name: org.name,
      active: active?.id === id && active.active_org_id === org.id
    }))
  })

  return Account.of({
    login: Effect.fn("Account.login")(function* (address) {
      const server = normalizeServerURL(address)
      const { device_code, user_code, ...auth } = yield* Console.startLogin(server)
      // The slash keeps the path of the server: with a server under `/base`, `device` becomes
      // `/base/device`, but without the slash it would become `/device`. `URL.parse` returns null
      // for an invalid address instead of throwing.
      const url = URL.parse(auth.verification_uri_complete, `${server}/`)
      // The address is opened in the user's browser.
      if (url === null || !/^https?:$/.test(url.protocol)) {
        return yield* new AccountServiceError({ message: "Invalid device verification URL" })
      }
      return {
        code: device_code,
        user: user_code,
        url: url.href,
        server,
        expiry: Duration.seconds(auth.expires_in),
        interval: Duration.seconds(auth.interval)
      }
    }),

    poll: Effect.fn("Account.poll")(function* ({ server, code }) {
      const answer = yield* Console.pollLogin(server, code)
      // Refusals arrive here as values, because `pollLogin` also parses error responses. A code
      // that `pollErrors` doesn't list is passed on as the cause.
      if ("error" in answer) return pollErrors[answer.error] ?? PollResult.PollError({ cause: answer.error })
      const tokens = yield* toStoredTokens(answer)
      // The account isn't stored yet, so the new token is used directly. If either request fails,
      // nothing is stored. Only the first organisation is taken, and `org` is undefined if the
      // list is empty.
      const [user, [org]] = yield* Effect.all(
        [Console.user(server, tokens.accessToken), Console.orgs(server, tokens.accessToken)],
        { concurrency: "unbounded" }
      )
      yield* repo.persistAccount({ ...user, url: server, ...tokens, ...(org !== undefined && { orgID: org.id }) })
      return PollResult.PollSuccess({ email: user.email })
    }),

    orgs: Effect.fn("Account.orgs")(function* () {
      // A failure of one account is logged and gives an empty list, so the others still appear.
      // Only reading the accounts themselves can fail the whole call.
      const orgLists = yield* Effect.forEach(
        yield* repo.list(),
        (account) =>
          Effect.catch(orgsOf(account), ({ message: error }) =>
            Effect.as(Effect.logWarning("a console gives no organisations", { url: account.url, error }), [])
          ),
        { concurrency: "unbounded" }
      )
      return orgLists.flat()
    }),

    use: Effect.fn("Account.use")(function* (accountID, orgID) {
      const account = (yield* repo.list()).find(({ id }) => id === accountID)
      // An unknown account gives an empty list and thus the same error as an organisation it
      // doesn't belong to. If the console can't be reached, the call fails and the active
      // organisation stays unchanged.
      const orgs = account === undefined ? [] : yield* orgsOf(account)
      if (!orgs.some((org) => org.orgID === orgID)) {
        return yield* new AccountServiceError({ message: "No account here belongs to this organisation" })
      }
      yield* repo.use(accountID, orgID)
    }),

    remoteConfig: Effect.fn("Account.remoteConfig")(function* (timeoutMs) {
      const account = yield* repo.active()
      if (account === undefined || account.active_org_id === null) return undefined
      const { id, url, active_org_id: orgID } = account
      const token = yield* tokenOf(id)
      // These are effects, so nothing is sent until `Effect.all` runs them. Each request gets the
      // full timeout, but `tokenOf` above doesn't receive it.
      const requests = [Console.config(url, token, orgID, timeoutMs), Console.orgs(url, token, timeoutMs)] as const
      const [{ config }, orgs] = yield* Effect.all(requests, { concurrency: "unbounded" })
      // Falls back to the ID if the console no longer lists the organisation.
      return { url, config, orgName: orgs.find((org) => org.id === orgID)?.name ?? orgID }
    })
  })
}

/** Converts tokens to the form in which they are stored. */
const toStoredTokens = (tokens: { access_token: string; refresh_token: string; expires_in: number }) =>
  Effect.map(Clock.currentTimeMillis, (now) => ({
    accessToken: tokens.access_token,
    refreshToken: tokens.refresh_token,
    expiry: now + tokens.expires_in * 1000
  }))

/**
 * Maps the console's error codes to results. `slow_down` is separate from `authorization_pending`,
 * so that the caller can poll less often.
 */
const pollErrors: Readonly<Record<string, PollResult>> = {
  authorization_pending: PollResult.PollPending(),
  slow_down: PollResult.PollSlow(),
  expired_token: PollResult.PollExpired(),
  access_denied: PollResult.PollDenied()
}
