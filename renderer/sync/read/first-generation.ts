/*
 * Maps the reads of a `ServerReader` to requests of the SDK client, and mostly hands on the `data`
 * of the answer unchanged. Reads of a single session use the shared client, while reads for a
 * directory use a client created for it. Providers are also normalized, message pages are
 * filtered, and the list of root sessions may take a second request. Nothing is cached or retried
 * here, because `createServerReader` wraps these methods with its own retries.
 */
import type { KestruneClient } from "#common/client/client.ts"
import { normalizeProviderList } from "#renderer/sync/read/catalog.ts"
import type { RootSessions, ServerReader } from "#renderer/sync/read/reader.ts"
import { isTransient } from "#renderer/sync/read/retry.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

export function createFirstGenerationReader(sdk: ServerSDK): ServerReader {
  const { client } = sdk
  // An empty string counts as no directory and selects the shared client. With a directory, each
  // call creates a new client.
  const clientAt = (directory?: string) => (directory ? sdk.createClient({ directory, throwOnError: true }) : client)

  return {
    session: (sessionID) => client.session.get({ sessionID }).then(body),
    async messages(sessionID, limit, before) {
      const { data, response } = await client.session.messages({ sessionID, limit, before, brief: true })
      // Items without an ID in `info` are dropped, so a page can hold fewer than `limit` items and
      // still have a cursor. A missing header is `null`, which becomes the `undefined` that marks
      // the last page.
      return { items: data.filter((item) => item.info?.id), cursor: response.headers.get("x-next-cursor") ?? undefined }
    },
    async message(sessionID, messageID, { withFiles = false } = {}) {
      const { data } = await client.session.message({ sessionID, messageID, brief: !withFiles })
      // An answer without `info` is turned into a failure here, so callers can rely on having a
      // complete message.
      if (!data?.info) throw new Error(`Message not found: ${messageID}`)
      return data
    },
    todos: (sessionID) => client.session.todo({ sessionID }).then(body),
    setBack: (sessionID) => client.session.setBack({ sessionID }).then(body),
    statuses: (directory) => clientAt(directory).session.status().then(body),
    permissions: (directory) => clientAt(directory).permission.list().then(body),
    questions: (directory) => clientAt(directory).question.list().then(body),
    rootSessions: (directory, limit) => loadRootSessionsV1({ client: clientAt(directory), directory, limit }),
    projects: () => client.project.list().then(body),
    project: (directory) => clientAt(directory).project.current().then(body),
    // Without a directory this takes a different route, that of the global config, whereas `path`
    // and `providers` keep their route and only change the client.
    config: (directory) => (directory ? clientAt(directory).config.get() : client.global.config.get()).then(body),
    configProblems: (directory) => clientAt(directory).config.problems().then(body),
    trust: (directory) => clientAt(directory).trust.get().then(body),
    path: (directory) => clientAt(directory).path.get().then(body),
    providers: (directory) => clientAt(directory).provider.list().then(body).then(normalizeProviderList),
    agents: (directory) => clientAt(directory).app.agents().then(body),
    commands: (directory) => clientAt(directory).command.list().then(body),
    // The first generation has no route for references.
    references: () => Promise.resolve([]),
    mcp: (directory) => clientAt(directory).mcp.status({ wait: false }).then(body),
    mcpResources: (directory) => clientAt(directory).experimental.resource.list().then(body),
    lsp: (directory) => clientAt(directory).lsp.status().then(body),
    vcs: (directory) => clientAt(directory).vcs.get().then(body)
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
    // A transient failure, such as status 503, says nothing about the limit. It is passed on so
    // that the caller's `retry` repeats the limited request instead of loading the full list.
    if (isTransient(failure)) throw failure
    console.warn("The server refused a session list with a limit; asking without one", failure)
    // A failure of this second request isn't caught, so it reaches the caller in place of the
    // first one.
    return { data: await client.session.list({ directory, roots: true }).then(body), limited: false }
  }
}

const body = <Value>(result: { data: Value }) => result.data
