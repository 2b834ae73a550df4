// Connects all services of the server. No other file knows all of them.

import { Effect, Layer, Scope } from "effect"
import { codeMode } from "#server/codemode/service.ts"
import { Account } from "#server/config/account/account.ts"
import { Agent, AgentGenerator } from "#server/config/agent/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Command, McpPrompts } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { Installation } from "#server/config/installation/installation.ts"
import { ConfigV2 } from "#server/config/location/config.ts"
import { Policy } from "#server/config/location/policy.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Skill } from "#server/config/skill/skill.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { MCP, promptsForCommands } from "#server/mcp/mcp.ts"
import { ProjectCopy } from "#server/project/copy.ts"
import { FileSystem } from "#server/project/file/file-system.ts"
import { gitTrust } from "#server/project/git/trust.ts"
import { ProjectIdentity } from "#server/project/identity/identity.ts"
import { removeLeftovers } from "#server/project/leftovers.ts"
import { Project } from "#server/project/project.ts"
import { Pty } from "#server/project/pty/pty.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { Vcs } from "#server/project/vcs.ts"
import { FileWatcher } from "#server/project/watcher/watcher.ts"
import { WorkspaceAdapters } from "#server/project/workspace/adapter.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"
import { ProviderAuth } from "#server/provider/auth.ts"
import { agentGenerator } from "#server/provider/generate-agent.ts"
import { ModelLists } from "#server/provider/list/lists.ts"
import { Provider } from "#server/provider/provider.ts"
import { logUnhandledRejections } from "#server/runtime/error/unhandled-rejections.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { InstanceBootstrap, InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { buildLocationServiceMap, Location, LocationServiceMap } from "#server/runtime/location.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { runtimeOf } from "#server/runtime/runtime.ts"
import { StepChanges } from "#server/session/changes/step-changes.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionRevert } from "#server/session/revert/revert.ts"
import { SetBackFiles } from "#server/session/revert/set-back.ts"
import { SessionRunState } from "#server/session/run-state.ts"
import { ShareNext } from "#server/session/share/next.ts"
import { SessionShare } from "#server/session/share/share.ts"
import { SessionStatus } from "#server/session/status.ts"
import { SessionWarp } from "#server/session/warp.ts"
import { CodeMode } from "#server/tool/code-mode.ts"
import { Question } from "#server/tool/question/question.ts"
import { ToolRegistry } from "#server/tool/registry.ts"

/**
 * The services that are created for each directory and workspace on first use. Those of the second runtime are added
 * when they are first needed.
 */
const locationServices = LayerNode.group([ConfigV2.node, Policy.node, FileWatcher.node, Location.node])

/** The services that start with an instance, all concurrently. If one fails, the others still start. */
const inits: readonly { readonly node: LayerNode; readonly init: Effect.Effect<void, unknown, any> }[] = [
  { node: Project.node, init: Project.use((projects) => projects.init()) },
  { node: Vcs.node, init: Vcs.use((vcs) => vcs.init()) },
  { node: ShareNext.node, init: ShareNext.use((shares) => shares.init()) },
  { node: MCP.node, init: MCP.use((mcp) => mcp.init()) },
  { node: LSP.node, init: LSP.use((lsp) => lsp.init()) },
  { node: Formatters.node, init: Formatters.use((formatters) => formatters.init()) },
  { node: Ripgrep.node, init: removeLeftovers },
  { node: StepChanges.node, init: StepChanges.use((changes) => changes.recover()) }
]

/**
 * Loads the model client in the background, since the first turn needs it and the server is idle while git inspects the
 * folder.
 */
const loadModelClient = Effect.gen(function* () {
  yield* Effect.sleep("5 millis")
  // Accessing this makes Node load its HTTP client.
  void globalThis.Response
  yield* Effect.sleep("5 millis")
  yield* Effect.promise(() => import("@ai-sdk/openai-compatible"))
})

/** Opens and closes the instance of a folder. */
function* makeBootstrap() {
  const config = yield* Config
  const locations = yield* LocationServiceMap
  const plugins = yield* Plugin
  const projects = yield* Project
  const runs = yield* SessionRunState
  const services = yield* Effect.context<any>()
  yield* logUnhandledRejections
  // Other servers may also send events of the second runtime.
  yield* EventV2Bridge.use((events) => events.whenUnknown(locations.shared))

  const initAll = Effect.forEach(
    inits,
    ({ init }) => Effect.catchCause(init, (cause) => Effect.logWarning("init failed", { cause })),
    { concurrency: "unbounded", discard: true }
  ).pipe(Effect.provideContext(services), Effect.withSpan("InstanceBootstrap.init"))

  return InstanceBootstrap.of({
    locate: Effect.fn("InstanceBootstrap.locate")(function* (directory) {
      yield* Effect.forkScoped(loadModelClient)
      const { project, sandbox } = yield* projects.fromDirectory(directory)
      return { worktree: sandbox, project }
    }, Effect.scoped),
    run: Effect.fn("InstanceBootstrap")(function* () {
      const { directory, scope } = yield* currentInstance
      yield* Effect.logInfo("bootstrapping", { directory })
      // The next instance may have other settings, so its location must be created again.
      yield* Scope.addFinalizer(scope, locations.invalidate(directory))
      yield* config.get()
      // Plugins may change the configuration, so they start before anything else reads it.
      yield* plugins.init()
      yield* initAll
    }),
    // Turns end first: their open permission requests must not count as answered, and their tools still need the other
    // services.
    stop: () => runs.dispose()
  })
}

const bootstrap = LayerNode.makeGlobalNode({
  service: InstanceBootstrap,
  layer: Layer.effect(InstanceBootstrap, Effect.gen(makeBootstrap)),
  dependencies: [
    Config.node,
    EventV2Bridge.node,
    LocationServiceMap.node,
    Plugin.node,
    Project.node,
    SessionRunState.node,
    ...inits.map(({ node }) => node)
  ]
})

/** Closes the second runtime, after the open folders and before the services that it shares with them. */
const secondRuntimeEnd = LayerNode.makeGlobalNode({
  name: "second-runtime-end",
  layer: Layer.effectDiscard(
    LocationServiceMap.use(({ closeSecondRuntime }) => Effect.addFinalizer(() => closeSecondRuntime))
  ),
  dependencies: [LocationServiceMap.node]
})

/** The services that the HTTP API uses. Each node includes its own dependencies. */
const services = LayerNode.group([
  gitTrust,
  Account.node,
  Agent.node,
  Auth.node,
  Command.node,
  Config.node,
  EventV2Bridge.node,
  FileSystem.node,
  Formatters.node,
  FSUtil.node,
  Installation.node,
  LocationServiceMap.node,
  LSP.node,
  MCP.node,
  MessageV2.node,
  ModelLists.node,
  Permission.node,
  Plugin.node,
  Project.node,
  ProjectIdentity.node,
  Provider.node,
  ProviderAuth.node,
  Pty.node,
  Question.node,
  RuntimeFlags.node,
  Session.node,
  SessionLLM.node,
  SessionPrompt.node,
  SessionRevert.node,
  SessionShare.node,
  SessionStatus.node,
  SessionSummary.node,
  SessionTodo.node,
  SessionWarp.node,
  SetBackFiles.node,
  Skill.node,
  ToolRegistry.node,
  Vcs.node,
  WorkspaceAdapters.node,
  WorkspaceService.node,
  secondRuntimeEnd,
  // Closes before the services above it, which open folders need while they close.
  InstanceStore.node,
  // These services open and close folders themselves.
  ProjectCopy.node,
  Worktree.node
])

const compile = LayerNode.compiler()

const AppLayer = compile(services, [
  [InstanceBootstrap.node, bootstrap],
  [AgentGenerator.node, agentGenerator],
  [McpPrompts.node, promptsForCommands],
  [CodeMode.node, codeMode],
  [
    LocationServiceMap.node,
    buildLocationServiceMap(locationServices, { load: () => import("#server/second-runtime.ts"), compile })
  ]
])

/** Builds the services on first use, and closes them with `dispose`. */
export const AppRuntime = runtimeOf(AppLayer)
