// Signing in to a provider of models on a first-generation server.

import { isAtWork } from "#common/client/at-work.ts"
import type { ProviderAuthMethod } from "#common/provider-auth.ts"
import type { At, Given, RequestOptions, SharedApi } from "#renderer/sync/server/api/api.ts"
import type { Authorization, IntegrationMethod } from "#renderer/sync/server/api/records.ts"
import type { ClientAt } from "#renderer/sync/server/api/v1/clients.ts"
import { serverErrorBody } from "#renderer/sync/server/error.ts"

/**
 * Ten minutes. It does not stop a sign-in; it only decides whether `status` calls an interrupted
 * one pending or expired.
 */
const ATTEMPT_MS = 600_000

type Target = Given<At & { integrationID: string }>

interface Attempt {
  readonly time: Authorization["time"]
  /** Then being connected does not show that this attempt has succeeded. */
  readonly wasConnected: boolean
  /**
   * Set once a wait has ended without an answer from the server. From then on an error that is an
   * answer no longer proves failure, so `status` checks the connection first.
   */
  wasCut?: boolean
}

export function integrationOperations(at: ClientAt): SharedApi["integration"] {
  // Keyed by provider and method, so a new sign-in by the same method replaces the earlier entry.
  // The map lives as long as the returned object; an attempt unknown to it gets its errors passed
  // on unchanged.
  const attempts = new Map<string, Attempt>()

  /** On other servers than ours an open folder reads its providers once. */
  async function reload(input: Target) {
    // A call for one folder also disposes the instance behind the adapter's own client, so that
    // both read the providers anew.
    await at(input).instance.dispose()
    if (input.location?.directory) await at().instance.dispose()
  }

  async function isConnected(input: Target, options?: RequestOptions) {
    return (await at(input).provider.list({}, options)).data.connected.includes(input.integrationID)
  }

  function callback(input: Target & { attemptID: string; code?: string | undefined }, options?: RequestOptions) {
    // The method is whatever follows the last colon, so a provider's id may contain colons itself:
    // "a:b:1" gives method 1.
    const method = Number(input.attemptID.split(":").at(-1))
    return at(input).provider.oauth.callback({ providerID: input.integrationID, method, code: input.code }, options)
  }

  return {
    async get(input, options) {
      const id = input.integrationID
      const { data } = await at(input).provider.auth({}, options)
      return { data: { id, name: id, methods: (data[id] ?? []).map(integrationMethod), connections: [] } }
    },
    connect: {
      async key(input, options) {
        const [client, providerID] = [at(input), input.integrationID]
        await client.auth.set({ providerID, auth: { type: "api", key: input.key } }, options)
        // Our own server's folders learn of a key as they are, and a running analysis must not end for it.
        if (!(await isAtWork(client)) || !(await offers(client, providerID))) await reload(input)
      }
    },
    oauth: {
      async connect(input, options) {
        const request = { providerID: input.integrationID, method: Number(input.methodID), inputs: input.inputs }
        // Must be read before the authorization starts, because `status` later takes a change from
        // unconnected to connected as proof of success.
        const wasConnected = await isConnected(input, options)
        const { data } = await at(input).provider.oauth.authorize(request, options)
        if (!data?.url) throw new Error("Failed to start OAuth authorization")
        const attemptID = `${request.providerID}:${request.method}`
        const time = lasting(ATTEMPT_MS)
        attempts.set(attemptID, { time, wasConnected })
        return { data: { attemptID, url: data.url, instructions: data.instructions, mode: data.method, time } }
      },
      async complete(input, options) {
        await callback(input, options)
        // Reached only if the callback succeeds; a failed sign-in leaves the instances running.
        await reload(input)
      },
      async status(input, options) {
        const attempt = attempts.get(input.attemptID)
        try {
          await callback(input, options)
        } catch (error) {
          const isAnswer = serverErrorBody(error) !== undefined
          // Three cases end here: an unknown attempt, a wait that the caller aborted, and a real
          // answer to a wait that was never cut.
          if (!attempt || options?.signal?.aborted || (isAnswer && !attempt.wasCut)) throw error
          // Sleep or a proxy has cut the wait. Our own server says at the next one how it has ended; others forget an
          // attempt that has succeeded.
          console.warn("The wait for a sign-in was cut", error)
          attempt.wasCut = true
          // A provider that was connected before proves nothing, so it is not asked about. If the
          // question itself fails, that counts as not connected.
          const isDone = !attempt.wasConnected && (await isConnected(input, options).catch(() => false))
          if (!isDone && isAnswer) throw error
          // Still no answer: a cut after five minutes reports "pending", one after eleven
          // "expired". The caller may ask again in either case, as the attempt stays in the map.
          if (!isDone) {
            return { data: { status: Date.now() < attempt.time.expires ? "pending" : "expired", time: attempt.time } }
          }
        }
        // Both ways to success lead here, the callback that returned and the connection found
        // after a cut.
        await reload(input)
        return { data: { status: "complete", time: lasting(0) } }
      }
    }
  }
}

const offers = async (client: ReturnType<ClientAt>, providerID: string) =>
  (await client.config.providers()).data.providers.some(({ id }) => id === providerID)

/**
 * The id is the position among all methods, keys included, because `connect` sends it back as the
 * method's number. In a list of a key and then an OAuth method, the latter gets "1".
 */
const integrationMethod = ({ type, label, prompts }: ProviderAuthMethod, position: number): IntegrationMethod =>
  type === "api" ? { type: "key", label } : { type: "oauth", id: String(position), label, prompts }

function lasting(ms: number) {
  const created = Date.now()
  return { created, expires: created + ms }
}
