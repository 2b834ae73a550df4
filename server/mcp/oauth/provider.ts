// Implements the storage and the settings that the MCP client library needs for OAuth.

import { randomBytes } from "node:crypto"
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js"
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js"
import { Effect } from "effect"
import { withoutAbsent } from "#common/json.ts"
import type { McpOAuthConfig } from "#common/records/config/server.ts"
import type { Credentials, McpAuth, Tokens } from "#server/mcp/oauth/auth.ts"
import { redirectUriOf } from "#server/mcp/oauth/callback.ts"
import { Flag } from "#server/runtime/flag.ts"

type Change = (known: Credentials | undefined) => Credentials | undefined

/** Uses the stored credentials. State and code verifier stay in memory, so other connections can't overwrite them. */
export class McpOAuthProvider implements OAuthClientProvider {
  /** Set when the library finds that the user has to sign in. */
  authorizationUrl: URL | undefined

  protected readonly name: string
  protected readonly serverUrl: string
  protected readonly auth: McpAuth["Service"]
  readonly #settings: McpOAuthConfig
  readonly #state = randomBytes(32).toString("hex")
  #verifier: string | undefined
  #lastAccessToken: string | undefined

  constructor(name: string, serverUrl: string, settings: McpOAuthConfig, auth: McpAuth["Service"]) {
    this.name = name
    this.serverUrl = serverUrl
    this.auth = auth
    this.#settings = settings
  }

  get redirectUrl() {
    return redirectUriOf(this.#settings)
  }

  get clientMetadata() {
    return {
      redirect_uris: [this.redirectUrl],
      client_name: "Kestrune",
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: this.#settings.clientSecret ? "client_secret_post" : "none",
      ...withoutAbsent({ client_uri: Flag.KESTRUNE_HOMEPAGE_URL, scope: this.#settings.scope })
    }
  }

  async clientInformation(): Promise<OAuthClientInformationMixed | undefined> {
    const { clientId, clientSecret } = this.#settings
    if (clientId) return { client_id: clientId, ...withoutAbsent({ client_secret: clientSecret }) }
    const info = (await this.read())?.clientInfo
    if (info === undefined || (info.clientSecretExpiresAt && info.clientSecretExpiresAt < nowSeconds()))
      return undefined
    return { client_id: info.clientId, ...withoutAbsent({ client_secret: info.clientSecret, issuer: info.issuer }) }
  }

  async saveClientInformation(info: OAuthClientInformationMixed) {
    // The library also saves a configured client. Its secret must stay in the configuration only.
    if (this.#settings.clientId) return
    const clientInfo = {
      clientId: info.client_id,
      clientSecret: info.client_secret,
      clientIdIssuedAt: info.client_id_issued_at,
      clientSecretExpiresAt: info.client_secret_expires_at,
      issuer: info.issuer
    }
    await this.write((known) => ({ ...known, clientInfo }))
  }

  async tokens() {
    const tokens = (await this.read())?.tokens
    this.#lastAccessToken = tokens?.accessToken
    return tokens && fromStored(tokens)
  }

  saveTokens(tokens: OAuthTokens) {
    return this.write((known) => ({ ...known, tokens: toStored(tokens) }))
  }

  invalidateCredentials(scope: "all" | "client" | "tokens" | "verifier" | "discovery") {
    return this.write((known) => {
      if (known === undefined) return undefined
      if (scope === "all") return {}
      if (scope === "client") return { tokens: known.tokens }
      // If another open folder has refreshed the tokens meanwhile, the stored ones are valid and must be kept.
      const isOurs = known.tokens?.accessToken === this.#lastAccessToken
      return scope === "tokens" && isOurs ? { clientInfo: known.clientInfo } : undefined
    })
  }

  redirectToAuthorization(url: URL) {
    // The system would open any other scheme with whichever program is registered for it.
    if (!/^https?:$/.test(url.protocol)) {
      throw new Error(
        `MCP server "${this.serverUrl}" returned a ${url.protocol} authorization URL; only http and https are supported`
      )
    }
    this.authorizationUrl = url
  }

  state() {
    return this.#state
  }

  saveCodeVerifier(verifier: string) {
    this.#verifier = verifier
  }

  codeVerifier() {
    if (this.#verifier === undefined) throw new Error(`No code verifier saved for MCP server: ${this.name}`)
    return this.#verifier
  }

  protected read() {
    return Effect.runPromise(this.auth.getForUrl(this.name, this.serverUrl))
  }

  protected write(change: Change) {
    return Effect.runPromise(this.auth.update(this.name, this.serverUrl, change))
  }
}

/**
 * Starts without credentials and keeps new ones in memory until `commit`, so that an abandoned sign-in changes nothing.
 */
export class McpOAuthPendingProvider extends McpOAuthProvider {
  #newCredentials: Credentials | undefined

  commit() {
    return this.auth.update(this.name, this.serverUrl, () =>
      this.#newCredentials?.tokens ? this.#newCredentials : undefined
    )
  }

  protected override async read() {
    return this.#newCredentials
  }

  protected override async write(change: Change) {
    this.#newCredentials = change(this.#newCredentials) ?? this.#newCredentials
  }
}

const nowSeconds = () => Date.now() / 1000

const toStored = ({ access_token, refresh_token, expires_in, scope, issuer }: OAuthTokens): Tokens => ({
  accessToken: access_token,
  refreshToken: refresh_token,
  expiresAt: expires_in ? nowSeconds() + expires_in : undefined,
  scope,
  issuer
})

const fromStored = ({ accessToken, refreshToken, expiresAt, scope, issuer }: Tokens): OAuthTokens => ({
  access_token: accessToken,
  token_type: "Bearer",
  ...withoutAbsent({ refresh_token: refreshToken, scope, issuer }),
  ...(expiresAt !== undefined && { expires_in: Math.max(0, Math.floor(expiresAt - nowSeconds())) })
})
