// Who may speak to the server. It reads files and runs commands, so a page that a browser shows by chance must not.

import { hash, timingSafeEqual } from "node:crypto"
import { Context } from "effect"
import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { isLoopback } from "#common/loopback.ts"
import { failure } from "#server/http/error.ts"
import { type CorsOptions, isAllowedCorsOrigin } from "#server/http/front/cors.ts"

interface AccessOptions extends CorsOptions {
  /** The address that the server listens on. */
  readonly hostname: string
  readonly username: string
  /** Without one everybody who gets here may come in. */
  readonly password?: string | undefined
}

interface Credential {
  readonly username: string
  readonly password: string
}

type Request = Pick<HttpServerRequest.HttpServerRequest, "method" | "url" | "headers">

/** Who may speak to one listener. */
export class Access extends Context.Service<
  Access,
  CorsOptions & {
    /** The answer to a request that must not go on. A ticket stands in for the credentials; its route has to check it. */
    readonly refusal: (
      request: Request,
      options?: { readonly hasTicket: boolean }
    ) => HttpServerResponse.HttpServerResponse | undefined
    /** False when a browser sends the request for a page that we don't know. */
    readonly isOwnPage: (request: Request) => boolean
  }
>()("@kestrune/http/Access") {}

export function makeAccess(options: AccessOptions) {
  const { hostname, username, password, cors = [] } = options
  const expected = password ? digest({ username, password }) : undefined
  const isLocal = isLoopback(hostname)

  return Access.of({
    cors,
    isOwnPage: (request) => isOwnPage(request, options),
    refusal: (request, { hasTicket } = { hasTicket: false }) => {
      if (expected !== undefined) {
        if (hasTicket) return undefined
        if (!timingSafeEqual(digest(credentialFromRequest(request)), expected)) return unauthorized
        // Once the user has typed the password, her browser adds it to the links and forms of any page.
        const isBorrowed = isFromOtherOrigin(request) && !queryToken(request) && !isOwnPage(request, options)
        return isBorrowed ? borrowedPassword : undefined
      }
      if (!isOwnPage(request, options)) return foreignPage
      // A foreign name that leads to this machine is the way of a page that wants to pass for one of ours.
      return isLocal && !isLoopback(request.headers["host"]?.replace(/:\d+$/, "")) ? foreignName : undefined
    }
  })
}

/** Browsers fetch these without credentials, and would ask the user for a password if they were refused. */
export const isPublicWebPath = ({ method, url }: Request) =>
  method === "GET" && /^\/(?:favicon\.(?:ico|svg)|site\.webmanifest)(?:\?|$)/.test(url)

const unauthorized = HttpServerResponse.empty({
  status: 401,
  headers: { "www-authenticate": 'Basic realm="kestrune"' }
})
const forbidden = (message: string) => failure(403, { name: "Forbidden", data: { message } })
const foreignPage = forbidden("Pages of this origin may not use this server without a password.")
const borrowedPassword = forbidden("Pages of this origin may not use the password that the browser remembers.")
const foreignName = forbidden(
  "Without a password the server answers only to localhost. Set KESTRUNE_SERVER_PASSWORD to reach it by another name."
)

/** Browsers hide an answer from a foreign page, but they do send its request; even a GET opens a folder and runs its plugins. */
function isOwnPage(request: Request, options: CorsOptions) {
  const { host, referer = "", origin: named } = request.headers
  // The request for a picture, a frame or a link names no origin.
  const origin = named ?? (isFromOtherOrigin(request) ? (/^[^/]+\/\/[^/]+/.exec(referer)?.[0] ?? "null") : undefined)
  return isAllowedCorsOrigin(origin, options) || origin?.endsWith(`//${host}`) === true
}

/** Browsers say so themselves, and no page can stop them. */
const isFromOtherOrigin = ({ headers }: Request) =>
  headers["sec-fetch-site"] === "cross-site" || headers["sec-fetch-site"] === "same-site"

/** The query goes before the header; it is for clients that can set no headers. */
const credentialFromRequest = (request: Request) =>
  decodeCredential(queryToken(request) || /^Basic\s+(.+)$/i.exec(request.headers["authorization"] ?? "")?.[1])

const queryToken = ({ url }: Request) =>
  url.includes("auth_token=") && new URLSearchParams(url.slice(url.indexOf("?"))).get("auth_token")

/** Only the first colon ends the user's name. Node's decoder would pass over what is no base64. */
function decodeCredential(encoded = ""): Credential {
  const text = /^[A-Za-z\d+/]*={0,2}$/.test(encoded) ? Buffer.from(encoded, "base64").toString() : ""
  const [, username = "", password = ""] = /^([^:]*):(.*)$/s.exec(text) ?? []
  return { username, password }
}

/** All digests are equally long, so the time of a comparison does not even tell the length of the password. */
const digest = ({ username, password }: Credential) => hash("sha256", JSON.stringify([username, password]), "buffer")
