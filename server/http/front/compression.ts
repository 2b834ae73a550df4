// Compresses long responses if the client supports it.

import { promisify } from "node:util"
import { constants, deflate, gzip } from "node:zlib"
import { Effect } from "effect"
import { HttpBody, type HttpServerRequest, HttpServerResponse } from "effect/http"
import { withVary } from "#server/http/front/cors.ts"

// Both run on another thread.
const encoders = { gzip: promisify(gzip), deflate: promisify(deflate) }
const level = constants.Z_BEST_SPEED

/** A shorter response fits into one packet uncompressed. */
const minBytes = 1400
const compressibleTypes = [
  "text/(?!event-stream)[^;\\s]+",
  "application/(?:javascript|json|xml|xml-dtd|ecmascript|dart|postscript|rtf|tar|toml|wasm)",
  "application/vnd\\.(?:dart|ms-fontobject|ms-opentype)",
  "application/x-(?:httpd-php|javascript|ns-proxy-autoconfig|sh|tar|www-form-urlencoded)",
  "font/(?:otf|ttf)",
  "image/(?:bmp|vnd\\.adobe\\.photoshop|vnd\\.microsoft\\.icon|vnd\\.ms-dds|x-icon|x-ms-bmp)",
  "message/rfc822",
  "model/gltf-binary",
  "x-shader/x-(?:fragment|vertex)",
  "[^;\\s]+\\+(?:json|text|xml|yaml)"
]
const compressible = new RegExp(`^(?:${compressibleTypes.join("|")})(?:[;\\s]|$)`, "i")
/** Clients read the response to a prompt while it is sent. */
const promptRoutes = /^\/session\/[^/]+\/(?:message|prompt_async)(?:\?|$)/

export function compress(
  response: HttpServerResponse.HttpServerResponse,
  request: HttpServerRequest.HttpServerRequest
): Effect.Effect<HttpServerResponse.HttpServerResponse> {
  const { body, headers } = response
  if (
    body._tag !== "Uint8Array" ||
    body.contentLength < minBytes ||
    !compressible.test(body.contentType) ||
    headers["content-encoding"] !== undefined ||
    headers["transfer-encoding"] !== undefined ||
    /(?:^|,)\s*no-transform\s*(?:,|$)/i.test(headers["cache-control"] ?? "") ||
    request.method === "HEAD" ||
    (request.method === "POST" && promptRoutes.test(request.url))
  ) {
    return Effect.succeed(response)
  }
  const encoding = acceptedEncoding(request.headers["accept-encoding"])
  if (encoding === undefined) return Effect.succeed(response)
  return Effect.map(
    Effect.promise(() => encoders[encoding](body.body, { level })),
    (bytes) =>
      withVary(response, "Accept-Encoding").pipe(
        HttpServerResponse.setBody(HttpBody.uint8Array(bytes, body.contentType)),
        HttpServerResponse.setHeader("content-encoding", encoding)
      )
  )
}

/** Returns the first supported encoding that the client accepts. "q=0" excludes one. */
function acceptedEncoding(header = "") {
  const refused = /;\s*q=0(?:\.0*)?\s*$/
  const names = header
    .split(",")
    .flatMap((item) => (refused.test(item) ? [] : item.replace(/;.*/s, "").trim().toLowerCase()))
  return (["gzip", "deflate"] as const).find((encoding) => names.includes(encoding))
}
