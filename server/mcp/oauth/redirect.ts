// The redirect URI of a sign-in.

import type { McpOAuthConfig } from "#common/config/server.ts"

export const OAUTH_CALLBACK_HOST = "127.0.0.1"
const OAUTH_CALLBACK_PORT = 19876
const OAUTH_CALLBACK_PATH = "/mcp/oauth/callback"

export const redirectUriOf = ({ redirectUri, callbackPort = OAUTH_CALLBACK_PORT }: McpOAuthConfig) =>
  redirectUri ?? `http://${OAUTH_CALLBACK_HOST}:${callbackPort}${OAUTH_CALLBACK_PATH}`

/** Returns the port and path that the callback server has to serve. */
export function parseRedirectUri(redirectUri: string) {
  const url = URL.parse(redirectUri)
  if (url === null) return { port: OAUTH_CALLBACK_PORT, path: OAUTH_CALLBACK_PATH }
  return { port: Number(url.port) || (url.protocol === "https:" ? 443 : 80), path: url.pathname || OAUTH_CALLBACK_PATH }
}
