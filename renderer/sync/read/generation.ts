// Reads a server with the client of its generation.

import { createFirstGenerationReader } from "#renderer/sync/read/first-generation.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"
import { retry } from "#renderer/sync/read/retry.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

/** Every read calls `waitForStream` first, and is retried if the server can't be reached. */
export function createServerReader(
  sdk: ServerSDK,
  waitForStream: () => Promise<void>,
  store: () => ServerSession
): ServerReader {
  let selectedReader: ServerReader | undefined
  async function selectReader() {
    await waitForStream()
    if ((await sdk.protocol) === "v1") return (selectedReader ??= createFirstGenerationReader(sdk))
    const { createSecondGenerationReader } = await import("#renderer/sync/read/second-generation.ts")
    // The reader remembers the conversations that it has read, so concurrent first calls must get the same one.
    return (selectedReader ??= createSecondGenerationReader(sdk.secondClient(), store))
  }

  const withRetry =
    <Input extends unknown[], Answer>(selectMethod: (reader: ServerReader) => (...input: Input) => Promise<Answer>) =>
    (...input: Input) =>
      retry(async () => selectMethod(await selectReader())(...input))

  return {
    // No retries, because a page waits for the session and should show a failure at once.
    session: async (sessionID) => (await selectReader()).session(sessionID),
    messages: withRetry((reader) => reader.messages),
    message: withRetry((reader) => reader.message),
    follow: (event) => selectedReader?.follow?.(event),
    forget: (sessionID) => selectedReader?.forget?.(sessionID),
    todos: withRetry((reader) => reader.todos),
    setBack: withRetry((reader) => reader.setBack),
    statuses: withRetry((reader) => reader.statuses),
    permissions: withRetry((reader) => reader.permissions),
    questions: withRetry((reader) => reader.questions),
    rootSessions: withRetry((reader) => reader.rootSessions),
    projects: withRetry((reader) => reader.projects),
    project: withRetry((reader) => reader.project),
    config: withRetry((reader) => reader.config),
    configProblems: withRetry((reader) => reader.configProblems),
    trust: withRetry((reader) => reader.trust),
    path: withRetry((reader) => reader.path),
    providers: withRetry((reader) => reader.providers),
    agents: withRetry((reader) => reader.agents),
    commands: withRetry((reader) => reader.commands),
    references: withRetry((reader) => reader.references),
    mcp: withRetry((reader) => reader.mcp),
    mcpResources: withRetry((reader) => reader.mcpResources),
    lsp: withRetry((reader) => reader.lsp),
    vcs: withRetry((reader) => reader.vcs)
  }
}
