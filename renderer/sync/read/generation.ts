// Reads a server with the client of its generation.

import { createFirstGenerationReader } from "#renderer/sync/read/first-generation.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"
import { retry } from "#renderer/sync/read/retry.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

/** Every read waits for `mayRead`, and is retried if the server can't be reached. */
export function createServerReader(
  sdk: ServerSDK,
  mayRead: () => Promise<void>,
  store: () => ServerSession
): ServerReader {
  let chosen: ServerReader | undefined
  async function generation() {
    await mayRead()
    if ((await sdk.protocol) === "v1") return (chosen ??= createFirstGenerationReader(sdk))
    const { createSecondGenerationReader } = await import("#renderer/sync/read/second-generation.ts")
    // The reader remembers the conversations that it has read, so concurrent first calls must get the same one.
    return (chosen ??= createSecondGenerationReader(sdk.secondClient(), store))
  }

  const read =
    <Input extends unknown[], Answer>(pick: (reader: ServerReader) => (...input: Input) => Promise<Answer>) =>
    (...input: Input) =>
      retry(async () => pick(await generation())(...input))

  return {
    // No retries, because a page waits for the session and should show a failure at once.
    session: async (sessionID) => (await generation()).session(sessionID),
    messages: read((reader) => reader.messages),
    message: read((reader) => reader.message),
    follow: (event) => chosen?.follow?.(event),
    forget: (sessionID) => chosen?.forget?.(sessionID),
    todos: read((reader) => reader.todos),
    statuses: read((reader) => reader.statuses),
    permissions: read((reader) => reader.permissions),
    questions: read((reader) => reader.questions),
    rootSessions: read((reader) => reader.rootSessions),
    projects: read((reader) => reader.projects),
    project: read((reader) => reader.project),
    config: read((reader) => reader.config),
    trust: read((reader) => reader.trust),
    path: read((reader) => reader.path),
    providers: read((reader) => reader.providers),
    agents: read((reader) => reader.agents),
    commands: read((reader) => reader.commands),
    references: read((reader) => reader.references),
    mcp: read((reader) => reader.mcp),
    mcpResources: read((reader) => reader.mcpResources),
    lsp: read((reader) => reader.lsp),
    vcs: read((reader) => reader.vcs)
  }
}
