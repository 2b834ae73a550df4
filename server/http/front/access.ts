// Checks credentials and origins of requests. The server can read files and run commands, so foreign web pages must not
// reach it.

import { hash, timingSafeEqual } from "node:crypto"
import { Context, Effect, Option } from "effect"
import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { isLoopback } from "#common/network/loopback.ts"
import { errorResponse } from "#server/http/error.ts"
import { type CorsOptions, isAllowedCorsOrigin } from "#server/http/front/cors.ts"
import { makeGuessLimit } from "#server/http/front/guess.ts"

interface AccessOptions extends CorsOptions {
  /** The address on which the server listens. */
  readonly hostname: string
  readonly username: string
  /** Without a password, everyone who can reach the server has access. */
  readonly password?: string | undefined
}

interface Credential {
  readonly username: string
  readonly password: string
}

type Request = Pick<HttpServerRequest.HttpServerRequest, "method" | "url" | "headers" | "remoteAddress">

/** The access rules of one listener. */
export class Access extends Context.Service<
  Access,
  CorsOptions & {
    /**
     * Returns an error response if the request must be refused. A ticket replaces the credentials, and its route has to
     * check it.
     */
    readonly checkRequest: (
      request: Request,
      options?: { readonly hasTicket: boolean }
    ) => Effect.Effect<HttpServerResponse.HttpServerResponse | undefined>
    /** False if a browser sends the request for an unknown page. */
    readonly isOwnPage: (request: Request) => boolean
  }
>()("@kestrune/http/Access") {}

export function makeAccess(options: AccessOptions) {
  const { hostname, username, password, cors = [] } = options
  const expectedDigest = password ? digest({ username, password }) : undefined
  const isLocal = isLoopback(hostname)
  const isExpected = (received: Buffer) => expectedDigest !== undefined && timingSafeEqual(received, expectedDigest)
  const compareSlowly = makeGuessLimit(isExpected)

  function knowsPassword(request: Request) {
    const credential = credentialFromRequest(request)
    const sender = remoteSender(request)
    // The first request of a browser has no password yet.
    return sender === undefined || credential.password === ""
      ? Effect.sync(() => isExpected(digest(credential)))
      : compareSlowly(sender, digest(credential))
  }

  return Access.of({
    cors,
    hasPassword: expectedDigest !== undefined,
    isOwnPage: (request) => isOwnPage(request, options),
    checkRequest: Effect.fnUntraced(function* (request, { hasTicket } = { hasTicket: false }) {
      if (expectedDigest !== undefined) {
        if (hasTicket) return undefined
        if (!(yield* knowsPassword(request))) return refuseLogin(request)
        // After the user has entered the password, the browser also sends it with requests of other pages.
        const isRememberedPassword = isFromOtherOrigin(request) && !queryToken(request) && !isOwnPage(request, options)
        return isRememberedPassword ? rememberedPasswordForbidden : undefined
      }
      if (!isOwnPage(request, options)) return originForbidden
      // A foreign host name that resolves to this computer is a sign of DNS rebinding.
      return isLocal && !isLoopback(request.headers["host"]?.replace(/:\d+$/, "")) ? hostForbidden : undefined
    })
  })
}

/**
 * Returns the address from which a request comes, or undefined for this computer, whose user nobody may lock out. A proxy
 * that runs here names its client.
 */
function remoteSender({ remoteAddress, headers }: Request) {
  const address = Option.getOrElse(remoteAddress, () => "").replace(/^::ffff:/, "")
  const isRemote = address !== "" && !isLoopback(address)
  return isRemote ? address : headers["x-forwarded-for"]?.split(",").at(-1)?.trim()
}

/** Browsers request these without credentials, and would ask the user for a password if they were refused. */
export const isPublicWebPath = ({ method, url }: Request) =>
  method === "GET" && /^\/(?:favicon\.(?:ico|svg)|site\.webmanifest)(?:\?|$)/.test(url)

function refuseLogin(request: Request) {
  if (isFromOldPage(request)) return outdatedPassword
  return request.headers["accept"]?.includes("text/html") ? unauthorizedPage : unauthorized
}

const challenge = { status: 401, headers: { "www-authenticate": 'Basic realm="kestrune"' } }
const unauthorized = HttpServerResponse.empty(challenge)
/** Browsers show this text to a user who has cancelled their password dialog. */
const unauthorizedPage = HttpServerResponse.text(
  "请打开终端里显示的地址。\n請開啟終端機裡顯示的網址。\nOpen the address that the terminal shows.\n",
  { ...challenge, contentType: "text/plain; charset=utf-8" }
)
/** Not a 401, or the browser would forget the password and ask for it at the page's next request. */
const outdatedPassword = errorResponse(403, {
  name: "OutdatedPassword",
  data: { message: "The password has changed. Open the address that the terminal shows." }
})
const forbidden = (message: string) => errorResponse(403, { name: "Forbidden", data: { message } })
const originForbidden = forbidden("Pages of this origin may not use this server. `--cors ORIGIN` admits them.")
const rememberedPasswordForbidden = forbidden(
  "Pages of this origin may not use the password that the browser remembers. `--cors ORIGIN` admits them."
)
const hostForbidden = forbidden(
  "Without a password the server answers only to localhost. Set KESTRUNE_SERVER_PASSWORD to reach it by another name."
)

/**
 * Browsers send requests of foreign pages and only hide the response. Even a GET request may open a folder and run its
 * plugins.
 */
function isOwnPage(request: Request, options: CorsOptions) {
  const { host, referer = "", origin: originHeader } = request.headers
  // Requests for images, frames and links have no Origin header.
  const origin =
    originHeader ?? (isFromOtherOrigin(request) ? (/^[^/]+\/\/[^/]+/.exec(referer)?.[0] ?? "null") : undefined)
  return isAllowedCorsOrigin(origin, options) || origin?.endsWith(`//${host}`) === true
}

/**
 * Returns whether a page of this server sends a password that was valid when it was opened. `npm start` makes a new one each
 * time. The page itself says what to do, and goes on once the browser knows the new one.
 */
const isFromOldPage = (request: Request) =>
  request.headers["sec-fetch-site"] === "same-origin" &&
  request.headers["sec-fetch-mode"] !== "navigate" &&
  credentialFromRequest(request).password !== ""

/** Browsers set this header, and pages can't change it. */
const isFromOtherOrigin = ({ headers }: Request) =>
  headers["sec-fetch-site"] === "cross-site" || headers["sec-fetch-site"] === "same-site"

/** Returns the credentials of a request. The query parameter has priority; it is for clients that can't set headers. */
const credentialFromRequest = (request: Request) =>
  decodeCredential(queryToken(request) || /^Basic\s+(.+)$/i.exec(request.headers["authorization"] ?? "")?.[1])

const queryToken = ({ url }: Request) =>
  url.includes("auth_token=") && new URLSearchParams(url.slice(url.indexOf("?"))).get("auth_token")

/** The user name ends at the first colon. The text is checked because Node's decoder ignores invalid characters. */
function decodeCredential(encoded = ""): Credential {
  const text = /^[A-Za-z\d+/]*={0,2}$/.test(encoded) ? Buffer.from(encoded, "base64").toString() : ""
  const [, username = "", password = ""] = /^([^:]*):(.*)$/s.exec(text) ?? []
  return { username, password }
}

/**
 * Digests have the same length, so the comparison takes constant time and doesn't reveal the length of the password.
 */
const digest = ({ username, password }: Credential) => hash("sha256", JSON.stringify([username, password]), "buffer")
