// Which pages may read the server's answers.

import { type HttpServerRequest, HttpServerResponse } from "effect/http"

const ownPages = ["http://localhost:", "http://127.0.0.1:", "mq://renderer"]
/** The web view of the earlier desktop shell, as each system names it. */
const earlierPages = ["mq://localhost", "http://mq.localhost", "https://mq.localhost"]

/** A caller without an origin is no page of another site. */
export const isAllowedCorsOrigin = (origin: string | undefined, { cors = [] }: CorsOptions) =>
  !origin ||
  ownPages.some((start) => origin.startsWith(start)) ||
  earlierPages.includes(origin) ||
  cors.includes(origin)

export interface CorsOptions {
  /** Further origins, such as that of a hosted web application, exactly as browsers send them. */
  readonly cors?: readonly string[]
}

const permissions = {
  "access-control-allow-methods": "GET, HEAD, POST, PUT, PATCH, DELETE",
  "access-control-allow-headers":
    "Authorization, Content-Type, x-kestrune-directory, x-kestrune-workspace, x-kestrune-ticket, x-quorvel-model-prices",
  "access-control-max-age": "7200"
}

/** The answer to a browser that asks before it sends the request itself. */
export const preflightAnswer = ({ method, headers }: HttpServerRequest.HttpServerRequest, options: CorsOptions) =>
  method === "OPTIONS" &&
  headers["access-control-request-method"] !== undefined &&
  isAllowedCorsOrigin(headers["origin"], options)
    ? HttpServerResponse.empty({ status: 204, headers: permissions })
    : undefined

/** Lets an allowed page read the answer, whatever that is. */
export function withCorsHeaders(
  answer: HttpServerResponse.HttpServerResponse,
  { headers: { origin } }: HttpServerRequest.HttpServerRequest,
  options: CorsOptions
) {
  if (!origin) return answer
  const varying = withVary(answer, "Origin")
  return isAllowedCorsOrigin(origin, options)
    ? HttpServerResponse.setHeader(varying, "access-control-allow-origin", origin)
    : varying
}

export function withVary(answer: HttpServerResponse.HttpServerResponse, header: string) {
  const vary = answer.headers["vary"]
  return HttpServerResponse.setHeader(answer, "vary", vary === undefined ? header : `${vary}, ${header}`)
}
