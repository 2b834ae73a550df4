import type { KestruneClient } from "#common/client/client.ts"
import { normalizeProviderList } from "#renderer/sync/read/catalog.ts"
import type { RootSessions, ServerReader } from "#renderer/sync/read/reader.ts"
import { isTransient } from "#renderer/sync/read/retry.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

export function createFirstGenerationReader(sdk: ServerSDK): ServerReader {
  const { client } = sdk
  const at = (directory?: string) => (directory ? sdk.createClient({ directory, throwOnError: true }) : client)

  return {
    session: (sessionID) => client.session.get({ sessionID }).then(body),
    async messages(sessionID, limit, before) {
      const { data, response } = await client.session.messages({ sessionID, limit, before })
      return { items: data.filter((item) => item.info?.id), cursor: response.headers.get("x-next-cursor") ?? undefined }
    },
    async message(sessionID, messageID) {
      const { data } = await client.session.message({ sessionID, messageID })
      if (!data?.info) throw new Error(`Message not found: ${messageID}`)
      return data
    },
    todos: (sessionID) => client.session.todo({ sessionID }).then(body),
    statuses: (directory) => at(directory).session.status().then(body),
    permissions: (directory) => at(directory).permission.list().then(body),
    questions: (directory) => at(directory).question.list().then(body),
    rootSessions: (directory, limit) => loadRootSessionsV1({ client: at(directory), directory, limit }),
    projects: () => client.project.list().then(body),
    project: (directory) => at(directory).project.current().then(body),
    config: (directory) => (directory ? at(directory).config.get() : client.global.config.get()).then(body),
    trust: (directory) => at(directory).trust.get().then(body),
    path: (directory) => at(directory).path.get().then(body),
    providers: (directory) => at(directory).provider.list().then(body).then(normalizeProviderList),
    agents: (directory) => at(directory).app.agents().then(body),
    commands: (directory) => at(directory).command.list().then(body),
    // The first generation has no route for references.
    references: () => Promise.resolve([]),
    mcp: (directory) => at(directory).mcp.status({ wait: false }).then(body),
    mcpResources: (directory) => at(directory).experimental.resource.list().then(body),
    lsp: (directory) => at(directory).lsp.status().then(body),
    vcs: (directory) => at(directory).vcs.get().then(body)
  }
}

async function loadRootSessionsV1(input: {
  client: KestruneClient<true>
  directory: string
  limit: number
}): Promise<RootSessions> {
  const { client, directory, limit } = input
  try {
    return { data: await client.session.list({ directory, roots: true, limit }).then(body), limited: true }
  } catch (failure) {
    if (isTransient(failure)) throw failure
    console.warn("The server refused a session list with a limit; asking without one", failure)
    return { data: await client.session.list({ directory, roots: true }).then(body), limited: false }
  }
}

const body = <Value>(result: { data: Value }) => result.data
