// Decides which web pages may read the server's responses (CORS).

import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { schemePort } from "#common/network/scheme-port.ts"

/** Origins of the app's pages. */
const ownPages = ["mq://renderer", `http://localhost:${schemePort}`]
/** Origins of the previous desktop shell, which differ between operating systems. */
const earlierPages = ["mq://localhost", "http://mq.localhost", "https://mq.localhost"]

/**
 * Requests without an origin don't come from foreign pages. A page on another port of this computer is foreign too: it
 * may be a file that the user has received, or the output of a notebook.
 */
export const isAllowedCorsOrigin = (origin: string | undefined, { cors = [] }: CorsOptions) =>
  !origin || [...ownPages, ...earlierPages, ...cors].includes(origin)

/** Any page on this computer may read the responses of a server with a password, because it has to know it. */
const mayRead = (origin: string | undefined, options: CorsOptions) =>
  isAllowedCorsOrigin(origin, options) ||
  (options.hasPassword === true && /^http:\/\/(localhost|127\.0\.0\.1):/.test(origin!))

export interface CorsOptions {
  /** Additional origins, such as that of a hosted web application, in the exact form that browsers send. */
  readonly cors?: readonly string[]
  readonly hasPassword?: boolean
}

const preflightHeaders = {
  "access-control-allow-methods": "GET, HEAD, POST, PUT, PATCH, DELETE",
  "access-control-allow-headers":
    "Authorization, Content-Type, x-kestrune-directory, x-kestrune-workspace, x-kestrune-ticket, x-quorvel-model-prices",
  "access-control-max-age": "7200"
}

/** Returns the response to a preflight request, or undefined for other requests. */
export const preflightAnswer = ({ method, headers }: HttpServerRequest.HttpServerRequest, options: CorsOptions) =>
  method === "OPTIONS" && headers["access-control-request-method"] !== undefined && mayRead(headers["origin"], options)
    ? HttpServerResponse.empty({ status: 204, headers: preflightHeaders })
    : undefined

/** Allows the page to read the response if its origin is allowed. */
export function withCorsHeaders(
  response: HttpServerResponse.HttpServerResponse,
  { headers: { origin } }: HttpServerRequest.HttpServerRequest,
  options: CorsOptions
) {
  if (!origin) return response
  const varyingResponse = withVary(response, "Origin")
  return mayRead(origin, options)
    ? HttpServerResponse.setHeader(varyingResponse, "access-control-allow-origin", origin)
    : varyingResponse
}

export function withVary(response: HttpServerResponse.HttpServerResponse, header: string) {
  const vary = response.headers["vary"]
  return HttpServerResponse.setHeader(response, "vary", vary === undefined ? header : `${vary}, ${header}`)
}
