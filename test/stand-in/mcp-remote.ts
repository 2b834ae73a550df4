// An MCP server over HTTP, behind the authorization server of the client library, which grants every request. "/mcp"
// needs a token; "/open" needs one only for its tools, and "/public" only for calling them; "/sse" needs none, and
// supports only the older transport.

import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { InvalidGrantError, InvalidTokenError } from "@modelcontextprotocol/sdk/server/auth/errors.js"
import { requireBearerAuth } from "@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js"
import type { OAuthServerProvider } from "@modelcontextprotocol/sdk/server/auth/provider.js"
import { mcpAuthRouter } from "@modelcontextprotocol/sdk/server/auth/router.js"
import { createMcpExpressApp } from "@modelcontextprotocol/sdk/server/express.js"
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js"
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js"
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js"
import type { OAuthClientInformationFull } from "@modelcontextprotocol/sdk/shared/auth.js"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import { Effect } from "effect"

/**
 * Runs an HTTP server on the loopback address for as long as the surrounding scope lives. A
 * request first passes the token check of its path, then reaches the transport of its session,
 * which is connected to its own instance of the tool server. Tokens, sessions and registered
 * clients live in memory, shared by the sign-in provider, the routes and the functions that are
 * returned. Through these, a test can expire tokens or drop sessions while clients are connected,
 * and see which tokens were sent.
 */
type Request = IncomingMessage & { readonly body: { readonly method: string } }

export const startRemoteMcp = Effect.fnUntraced(function* ({ registers = true, port = 0 } = {}) {
  const app = createMcpExpressApp()
  const server = createServer(app)
  // Closing the server alone would wait for open connections, such as the stream of "/sse", so the
  // release breaks them too.
  yield* Effect.acquireRelease(
    Effect.promise(() => once(server.listen(port, "127.0.0.1"), "listening")),
    () => Effect.sync(() => server.close().closeAllConnections())
  )
  // Can be read only once the server listens, because port 0 lets the system choose a free one.
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const clients = new Map<string, OAuthClientInformationFull>()
  const challenges = new Map<string, string>()
  const accessTokens = new Set<string>()
  const refreshTokens = new Set<string>()
  /** Every token that a client has sent, valid or not. */
  const shown: string[] = []
  /** Refresh tokens that were sent again after their use. Strict servers revoke the whole sign-in for that. */
  const replayed: string[] = []

  const issue = () => {
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID(), token_type: "Bearer", expires_in: 3600 }
    accessTokens.add(tokens.access_token)
    refreshTokens.add(tokens.refresh_token)
    return tokens
  }
  // Also returned to the caller, who can add a client directly when `registers` is false and the
  // router offers no registration.
  const registerClient = (client: object) => {
    const whole = client as OAuthClientInformationFull
    clients.set(whole.client_id, whole)
    return whole
  }
  const provider: OAuthServerProvider = {
    clientsStore: { getClient: (id) => clients.get(id), ...(registers && { registerClient }) },
    authorize: async (_client, { codeChallenge, redirectUri, state }, response) => {
      const code = randomUUID()
      // Kept until the exchange, when the library compares it with the verifier that the client
      // sends.
      challenges.set(code, codeChallenge)
      response.redirect(`${redirectUri}?code=${code}&state=${state}`)
    },
    challengeForAuthorizationCode: async (_client, code) =>
      challenges.get(code) ?? Promise.reject(new InvalidGrantError("Unknown code")),
    exchangeAuthorizationCode: async () => issue(),
    exchangeRefreshToken: async (_client, token) => {
      // Has to look before the token is added below, or the first use would already count as a
      // replay.
      if (shown.includes(token)) replayed.push(token)
      shown.push(token)
      // `delete` is true only while the token is still in the set, so each refresh token buys one
      // new pair.
      return refreshTokens.delete(token) ? issue() : Promise.reject(new InvalidGrantError("Used up"))
    },
    verifyAccessToken: async (token) => {
      shown.push(token)
      if (!accessTokens.has(token)) throw new InvalidTokenError("Expired")
      // The expiry is in seconds, and always an hour ahead. Tokens expire here by leaving the set,
      // not by the clock.
      return { token, clientId: "", scopes: [], expiresAt: Date.now() / 1000 + 3600 }
    }
  }

  const sessions = new Map<string, StreamableHTTPServerTransport>()
  let unknownSessionStatus = 404
  // The id is chosen up front so that the session can be stored before the transport has handled
  // its first request.
  const newSession = async () => {
    const id = randomUUID()
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => id })
    sessions.set(id, transport)
    await library().connect(transport as Transport)
    return transport
  }

  app.use(mcpAuthRouter({ provider, issuerUrl: new URL(origin), resourceServerUrl: new URL(`${origin}/mcp`) }))
  const paths = ["/mcp", "/open", "/public"]
  const checkToken = requireBearerAuth({ verifier: provider })
  // Looks at the method in the parsed body. With "tools/", both listing and calling need a token,
  // while "initialize" passes without one.
  const checkTokenFor = (methods: string) => (request: Request, response: ServerResponse, next: () => void) =>
    request.body.method.startsWith(methods) ? checkToken(request, response, next) : next()
  app.post("/open", checkTokenFor("tools/"))
  app.post("/public", checkTokenFor("tools/call"))
  // The token is checked first, so a client without one gets the challenge to sign in and not the
  // 405, which says that there is no separate stream for server messages.
  app.get(paths, checkToken, (_: Request, response: ServerResponse) => response.writeHead(405).end())
  app.post("/mcp", checkToken)
  // Express runs handlers in the order of their registration, so the checks above must stay above
  // this one.
  app.post(paths, async (request: Request, response: ServerResponse) => {
    const id = request.headers["mcp-session-id"]
    // A request without a session id opens a session. An unknown id doesn't, so that a client
    // notices that its session is gone.
    const transport = id === undefined ? await newSession() : sessions.get(String(id))
    if (transport === undefined) response.writeHead(unknownSessionStatus).end("No valid session ID")
    else await transport.handleRequest(request, response, request.body)
  })
  // Holds the latest connection only. Messages posted to "/messages" go to it, so "/sse" must have
  // been opened before.
  let stream: SSEServerTransport | undefined
  app.get("/sse", (_: Request, response: ServerResponse) =>
    library().connect((stream = new SSEServerTransport("/messages", response)))
  )
  app.post("/messages", (request: Request, response: ServerResponse) =>
    stream!.handlePostMessage(request, response, request.body)
  )

  return {
    origin,
    url: `${origin}/mcp`,
    shown,
    replayed,
    registerClient,
    // Refresh tokens stay valid, so a client can recover without a new sign-in. After
    // `revokeTokens` it can't.
    expireTokens: () => accessTokens.clear(),
    revokeTokens: () => [accessTokens, refreshTokens].forEach((tokens) => tokens.clear()),
    // The status also applies to later requests with an unknown session id, since servers differ
    // in how they answer these.
    forgetSessions: (status: number) => {
      unknownSessionStatus = status
      sessions.clear()
    }
  }
})

/**
 * Makes a new server for each connection, because an instance serves one transport at a time.
 */
function library() {
  const server = new McpServer({ name: "library", version: "1" })
  // Shows whether the client's own headers arrive: with "x-room: 5" the text ends in 5, and
  // without the header `trim` removes the space left over.
  server.registerTool("shelf", {}, ({ requestInfo }) => ({
    content: [{ type: "text", text: `书架 ${requestInfo?.headers["x-room"] ?? ""}`.trim() }]
  }))
  return server
}
