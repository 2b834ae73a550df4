// Starts the server's HTTP listener over mocked services, and a client that can also send invalid requests.

import { type IncomingMessage, request } from "node:http"
import { text } from "node:stream/consumers"
import { Effect, Layer, Logger } from "effect"
import { EmptyTokens, type Session as SessionRecord } from "#common/records/session.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Command } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { Installation } from "#server/config/installation/installation.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { type ListenOptions, Server } from "#server/http/server.ts"
import { ProjectCopy } from "#server/project/copy.ts"
import { ProjectIdentity } from "#server/project/identity/identity.ts"
import { Project } from "#server/project/project.ts"
import { Pty } from "#server/project/pty/pty.ts"
import { Vcs } from "#server/project/vcs.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"
import { ProviderAuth } from "#server/provider/auth.ts"
import { ModelLists } from "#server/provider/list/lists.ts"
import { Provider } from "#server/provider/provider.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { InstanceBootstrap, InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionRevert } from "#server/session/revert/revert.ts"
import { SessionShare } from "#server/session/share/share.ts"
import { SessionStatus } from "#server/session/status.ts"
import { Question } from "#server/tool/question/question.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import { projectIn } from "#test/instance.ts"

/**
 * Runs the real HTTP server over layers of mocked services and sends requests to it. `listenWith`
 * merges the mocks, an instance store with a stubbed bootstrap and the layers of the test; these
 * come last, so they replace a mock of the same service. `sessionIn` makes records for
 * `sessionsWith`, whose layer answers from that fixed list. `open` stops at the response headers
 * and leaves the body unread, while `call` builds on it and reads the body to its end.
 */
export function sessionIn(directory: string, id = "ses_1"): SessionRecord {
  const time = { created: 1, updated: 1 }
  // Records for one directory differ only in `id`, so a test with several sessions must pass
  // distinct ids.
  return { id, slug: "s", projectID: "p", directory, title: "苍鹭", version: "1", cost: 0, tokens: EmptyTokens, time }
}

/** A session service that only knows these sessions. Tests mock the rest. */
export const sessionsWith = (...records: readonly SessionRecord[]) =>
  Layer.mock(Session, {
    // An unknown ID is a typed failure, not an undefined result. With no records at all, as in the
    // default mocks, each lookup fails this way.
    get: (sessionID) => {
      const record = records.find(({ id }) => id === sessionID)
      return record ? Effect.succeed(record) : Effect.fail(new NotFoundError({ message: `No session ${sessionID}` }))
    },
    // Stays empty even when records were given; they are visible only through `get` and `list`.
    listGlobal: () => Effect.succeed([]),
    // Ignores its arguments, so a filter in the request doesn't narrow the result.
    list: () => Effect.succeed(records)
  })

/**
 * Takes each directory as its own worktree, so a test needs no repository on disk.
 */
const bootstrap = Layer.succeed(InstanceBootstrap, {
  locate: (directory) => Effect.succeed({ worktree: directory, project: projectIn(directory) }),
  run: () => Effect.void,
  stop: () => Effect.void
})
/**
 * Compiles the store's own node with the stub in place of its bootstrap dependency.
 */
const instances = LayerNode.compile(InstanceStore.node, [[InstanceBootstrap.node, bootstrap]])
/**
 * `Layer.mock` accepts a partial service, and calling a method that was left out is a defect. An
 * empty object therefore satisfies the dependency but makes an unexpected call show up. A test
 * that needs more passes its own layer to `listenWith`.
 */
const mockServices = Layer.mergeAll(
  Logger.layer([]),
  Layer.mock(Agent, {}),
  Layer.mock(Auth, { revision: () => 0 }),
  Layer.mock(Command, {}),
  Layer.mock(Config, { suitsFirstRuntime: () => Effect.succeed(true) }),
  Layer.mock(EventV2Bridge, { listen: () => Effect.succeed(Effect.void) }),
  Layer.mock(Installation, {}),
  Layer.mock(Skill, {}),
  Layer.mock(LocationServiceMap, {}),
  Layer.mock(MessageV2, {}),
  Layer.mock(ModelLists, { revision: () => 0 }),
  Layer.mock(Permission, {}),
  Layer.mock(Provider, {}),
  Layer.mock(ProviderAuth, {}),
  Layer.mock(Pty, {}),
  Layer.mock(Question, {}),
  RuntimeFlags.configLayer(),
  Layer.mock(SessionPrompt, {}),
  Layer.mock(SessionShare, {}),
  Layer.mock(SessionStatus, {}),
  Layer.mock(SessionTodo, {}),
  Layer.mock(SessionRevert, {}),
  Layer.mock(SessionSummary, {}),
  Layer.mock(Project, {}),
  Layer.mock(ProjectIdentity, {}),
  Layer.mock(SessionLLM, {}),
  Layer.mock(Vcs, {}),
  Layer.mock(ProjectCopy, {}),
  Layer.mock(WorkspaceService, {
    // Succeeds with undefined, so looking up a workspace finds none but doesn't fail.
    get: () => Effect.undefined,
    status: () => [],
    isSyncing: () => Effect.succeed(false)
  }),
  Layer.mock(Worktree, {}),
  Layer.mock(ToolRegistry, {}),
  sessionsWith()
)

/** Listens until the test ends. */
export const listenWith = (
  services: Layer.Layer<any> | Layer.Layer<never> = Layer.empty,
  options: Partial<ListenOptions> = {}
) =>
  Effect.acquireRelease(Server.listen({ hostname: "127.0.0.1", port: 0, ...options }), ({ stop }) => stop(true)).pipe(
    Effect.provide(Layer.mergeAll(mockServices, instances, services))
  )

interface Call {
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  /**
   * A string is sent exactly as it stands, so "{" arrives as malformed JSON. Other values are
   * serialised first.
   */
  readonly body?: unknown
}

/** Resolves as soon as the response headers have arrived. */
export const open = (url: string, { method = "GET", headers = {}, body }: Call = {}) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    // A string body is labelled as JSON too. The caller's headers are spread after this one, so
    // they can replace it.
    const json = body === undefined ? {} : { "content-type": "application/json" }
    // With `agent: false`, the request gets an agent of its own, so it doesn't reuse a connection
    // from an earlier request. Without a body, `JSON.stringify` returns undefined and `end` writes
    // nothing.
    request(url, { method, agent: false, headers: { ...json, ...headers } }, resolve)
      .on("error", reject)
      .end(typeof body === "string" ? body : JSON.stringify(body))
  })

/**
 * An error status is a normal result that the test must check itself. A failed connection or
 * unparsable JSON rejects the promise, which `Effect.promise` turns into a defect, not a typed
 * failure.
 */
export const call = (url: string, options?: Call) =>
  Effect.promise(async () => {
    const answer = await open(url, options)
    const { statusCode: status, headers } = answer
    const content = await text(answer)
    // The comparison is exact, so "application/json; charset=utf-8" leaves the body a string.
    // Compressed and empty bodies also stay as they are, because `JSON.parse` would throw on them.
    const isJson = headers["content-type"] === "application/json" && !headers["content-encoding"] && content !== ""
    return { status, headers, body: isJson ? JSON.parse(content) : content }
  })
