import type { ServerEntry } from "#common/client/client.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { routes } from "#renderer/sync/server/api/routes.ts"
import { createV1Api } from "#renderer/sync/server/api/v1/adapter.ts"
import type { LegacyClients } from "#renderer/sync/server/api/v1/clients.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

/** Each call waits until the server's generation is known, and then reaches that one. */
export function createCompatibleApi(input: {
  protocol: () => Promise<Protocol>
  current: ServerApi
  legacy: LegacyClients
  directory?: string | undefined
}) {
  const adapter = createV1Api(input.legacy, input.directory)
  return lazyApi<ServerApi>(async () => ((await input.protocol()) === "v2" ? input.current : adapter), routes)
}

/** The client of a second-generation server. Its code is loaded by the first call. */
export function createApiForServer(input: { server: ServerEntry; fetch?: Fetch | undefined }) {
  let api: ServerApi | undefined
  const load = async () =>
    (api ??= (await import("#renderer/sync/server/api/v2.ts")).createV2Api(input.server, input.fetch))
  return lazyApi<ServerApi>(load, routes)
}

/**
 * Has a namespace for every object in `shape` and an operation for every other member; only calls wait for the
 * implementation. It is a plain object: a proxy would also answer "then", and an `await` on it would never end.
 */
function lazyApi<Api extends object>(implementation: () => Promise<object>, shape: Record<keyof Api, unknown>) {
  const member = (name: string, form: unknown): unknown => {
    if (isObject(form)) {
      return lazyApi(async () => {
        const namespace: unknown = Reflect.get(await implementation(), name)
        if (!isObject(namespace)) throw new Error(`API namespace unavailable: ${name}`)
        return namespace
      }, form)
    }
    return async (...input: unknown[]) => {
      const owner = await implementation()
      const operation: unknown = Reflect.get(owner, name)
      if (typeof operation !== "function") throw new Error(`API method unavailable: ${name}`)
      return operation.apply(owner, input)
    }
  }
  return Object.fromEntries(Object.entries(shape).map(([name, form]) => [name, member(name, form)])) as Api
}

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null
