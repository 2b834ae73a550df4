// Snowflake Cortex: Chat Completions on the customer's own host, with three deviations that are corrected here.

import { isRecord, parseJson } from "#common/json.ts"
import { credentialByType, firstText, type Loader } from "#server/provider/loader/loader.ts"
import { answerAsStream, fetchOverride } from "#server/provider/request/http.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

export const snowflake: Loader = ({ options, source, credential, environment }) => {
  const { api, oauth } = credentialByType(credential)
  const account = firstText(
    environment["SNOWFLAKE_ACCOUNT"],
    api?.metadata?.["account"],
    oauth?.accountId,
    options["account"]
  )
  const accessToken = firstText(environment["SNOWFLAKE_CORTEX_TOKEN"], environment["SNOWFLAKE_CORTEX_PAT"], api?.key)
  const configuredToken = firstText(options["token"], options["apiKey"])
  const token = accessToken ?? oauth?.access ?? configuredToken
  if (account === undefined || token === undefined) {
    const names = [...(account ? [] : ["SNOWFLAKE_ACCOUNT"]), ...(token ? [] : ["SNOWFLAKE_CORTEX_TOKEN"])]
    const missing = `Snowflake Cortex: missing credentials (${names.join(", ")}). Provide a bearer token (OAuth, JWT, or PAT) via env var, the provider's settings, or provider options.`
    return { autoload: false, missing }
  }
  return {
    autoload: source === "config",
    options: {
      baseURL: firstText(options["baseURL"]) ?? `https://${account}.snowflakecomputing.com/api/v2/cortex/v1`,
      apiKey: token,
      // With an OAuth sign-in only, the plugin that implements it sends the requests.
      ...((accessToken ?? configuredToken) !== undefined && {
        fetch: withFixes(fetchOverride(options) ?? fetchWithoutTimeout)
      })
    }
  }
}

const withFixes =
  (send: typeof fetch): typeof fetch =>
  async (url, init) => {
    const response = await send(
      url,
      typeof init?.body === "string" ? { ...init, body: renameMaxTokens(init.body) } : init
    )
    if (response.status === 400 && (await isConversationComplete(response))) return emptyAnswer(`${init?.body}`)
    if (response.body === null || !response.headers.get("content-type")?.includes("text/event-stream")) return response
    return new Response(response.body.pipeThrough(withRoles()), response)
  }

function renameMaxTokens(body: string) {
  const request = parseJson(body)
  if (!isRecord(request) || !("max_tokens" in request)) return body
  const { max_tokens, ...rest } = request
  return JSON.stringify({ ...rest, max_completion_tokens: max_tokens })
}

/** If the model has nothing more to say, the server responds with status 400. */
async function isConversationComplete(response: Response) {
  const body = parseJson(await response.clone().text())
  return isRecord(body) && /conversation complete/i.test(`${body["message"] ?? body["error"]}`)
}

/** Uses the requested format, because a caller that expects a stream would treat anything else as a broken answer. */
function emptyAnswer(body: string) {
  const request = parseJson(body)
  const emptyMessage = { content: "", role: "assistant" }
  if (!isRecord(request) || request["stream"] !== true) {
    return Response.json({ choices: [{ finish_reason: "stop", message: emptyMessage }] })
  }
  return answerAsStream({ choices: [{ finish_reason: "stop", delta: emptyMessage }] })
}

/** Decoded as Latin-1, which keeps every byte, even if a character is split between two chunks. */
const withRoles = () =>
  new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, output) {
      const text = Buffer.from(piece).toString("latin1")
      output.enqueue(Buffer.from(text.replaceAll(/"role"\s*:\s*""/g, '"role":"assistant"'), "latin1"))
    }
  })
