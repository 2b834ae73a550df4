// The sign-in to a provider of models on a first-generation server, which keeps no record of an attempt.

import { hasRunningWork } from "#common/client/at-work.ts"
import type { KestruneClient } from "#common/client/client.ts"
import type { ProviderAuthMethod } from "#common/records/provider-auth.ts"
import type { IntegrationAttempt } from "#common/records/v2/provider.ts"
import type {
  AllowUndefined,
  RequestOptions,
  ServerApi,
  SignInMethod,
  WithLocation
} from "#renderer/sync/server/api/api.ts"
import { serverErrorBody } from "#renderer/sync/server/error.ts"

/** Returns the client of a call's location. */
export type ClientAt = (input?: AllowUndefined<WithLocation & { directory?: string }>) => KestruneClient<true>

const ATTEMPT_MS = 600_000

type Target = AllowUndefined<WithLocation & { integrationID: string }>

interface Attempt {
  readonly time: IntegrationAttempt["time"]
  /** If the provider was connected before, a connected provider doesn't prove that this attempt has succeeded. */
  readonly wasConnected: boolean
  /** Whether a request for the status has lost its connection. */
  hasLostConnection?: boolean
}

export function signInOperations(clientAt: ClientAt): ServerApi["integration"] {
  const attempts = new Map<string, Attempt>()

  /** Servers other than ours read the providers of an open folder only once, so the folder is closed. */
  async function reloadProviders(input: Target) {
    await clientAt(input).instance.dispose()
    if (input.location?.directory) await clientAt().instance.dispose()
  }

  async function isConnected(input: Target, options?: RequestOptions) {
    return (await clientAt(input).provider.list({}, options)).data.connected.includes(input.integrationID)
  }

  function requestCallback(input: Target & { attemptID: string; code?: string | undefined }, options?: RequestOptions) {
    const method = Number(input.attemptID.split(":").at(-1))
    return clientAt(input).provider.oauth.callback(
      { providerID: input.integrationID, method, code: input.code },
      options
    )
  }

  return {
    async get(input, options) {
      const { data } = await clientAt(input).provider.auth({}, options)
      return { data: { methods: (data[input.integrationID] ?? []).map(signInMethod) } }
    },
    connect: {
      async key(input, options) {
        const client = clientAt(input)
        const providerID = input.integrationID
        await client.auth.set({ providerID, auth: { type: "api", key: input.key } }, options)
        // Our own server updates its open folders itself. Closing them would end a running turn.
        if (!(await hasRunningWork(client)) || !(await hasProvider(client, providerID))) await reloadProviders(input)
      }
    },
    oauth: {
      async connect(input, options) {
        const request = { providerID: input.integrationID, method: Number(input.methodID), inputs: input.inputs }
        const wasConnected = await isConnected(input, options)
        const { data } = await clientAt(input).provider.oauth.authorize(request, options)
        if (!data?.url) throw new Error("Failed to start OAuth authorization")
        const attemptID = `${request.providerID}:${request.method}`
        const time = attemptTime(ATTEMPT_MS)
        attempts.set(attemptID, { time, wasConnected })
        return { data: { attemptID, url: data.url, instructions: data.instructions, mode: data.method, time } }
      },
      async complete(input, options) {
        await requestCallback(input, options)
        await reloadProviders(input)
      },
      async status(input, options) {
        const attempt = attempts.get(input.attemptID)
        try {
          await requestCallback(input, options)
        } catch (error) {
          const isAnswer = serverErrorBody(error) !== undefined
          if (!attempt || options?.signal?.aborted || (isAnswer && !attempt.hasLostConnection)) throw error
          // Sleep or a proxy has ended the request. Our own server returns the outcome to the next one. Other servers
          // forget a successful attempt, so `isConnected` checks whether the provider can be used now.
          console.warn("The wait for a sign-in was cut", error)
          attempt.hasLostConnection = true
          const isDone = !attempt.wasConnected && (await isConnected(input, options).catch(() => false))
          if (!isDone && isAnswer) throw error
          if (!isDone) {
            return { data: { status: Date.now() < attempt.time.expires ? "pending" : "expired", time: attempt.time } }
          }
        }
        await reloadProviders(input)
        return { data: { status: "complete", time: attemptTime(0) } }
      }
    }
  }
}

const hasProvider = async (client: ReturnType<ClientAt>, providerID: string) =>
  (await client.config.providers()).data.providers.some(({ id }) => id === providerID)

/** The server identifies a method by its position in the list. */
const signInMethod = ({ type, label, prompts }: ProviderAuthMethod, position: number): SignInMethod =>
  type === "api" ? { type: "key", label } : { type: "oauth", id: String(position), label, ...(prompts && { prompts }) }

function attemptTime(ms: number) {
  const created = Date.now()
  return { created, expires: created + ms }
}
