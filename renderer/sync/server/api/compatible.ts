import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { createFirstApi, type FirstClients } from "#renderer/sync/server/api/first-api.ts"
import type { Protocol } from "#renderer/sync/server/protocol.ts"

/** Creates the API of a directory. Each call waits until the server's generation is known. */
export function createCompatibleApi(input: {
  protocol: () => Promise<Protocol>
  createFirstClient: FirstClients
  /** Only called for a second-generation server. */
  loadSecondApi: () => Promise<ServerApi>
  directory?: string | undefined
}) {
  const first = createFirstApi(input.createFirstClient, input.directory)
  return lazyApi(async () => ((await input.protocol()) === "v1" ? first : input.loadSecondApi()), first)
}

/** Has the members of `shape`. It is a plain object, because `await` would call the "then" of a proxy. */
function lazyApi<Api extends object>(implementation: () => Promise<Api>, shape: Api): Api {
  const member = (name: string, form: unknown) => {
    const get = async (): Promise<never> => Reflect.get(await implementation(), name) as never
    if (typeof form === "object" && form !== null) return lazyApi(get, form)
    return async (...input: unknown[]) => ((await get()) as (...input: unknown[]) => unknown)(...input)
  }
  return Object.fromEntries(Object.entries(shape).map(([name, form]) => [name, member(name, form)])) as Api
}
