import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js"
import { send } from "#server/runtime/send.ts"

/** For the client library. It knows an answer only as an object of Node's own class, which `send` doesn't give. */
export const fetchAnswer: FetchLike = async (url, init) => {
  const { body, status, statusText, headers } = await send(url, init)
  return new Response(body, { status, statusText, headers })
}
