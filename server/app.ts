// The roof: the one place that knows every service and joins them.

import { Effect, Layer, ManagedRuntime } from "effect"
import { Agent } from "#server/config/agent/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { Project } from "#server/project/project.ts"
import { Provider } from "#server/provider/provider.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { InstanceBootstrap, InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { logging, type LogOptions } from "#server/runtime/log.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionStatus } from "#server/session/status.ts"
import { Question } from "#server/tool/question/question.ts"

/** How a folder is opened: its project is found, and a configuration that cannot be read stops it here. */
const bootstrap = LayerNode.make({
  service: InstanceBootstrap,
  layer: Layer.effect(
    InstanceBootstrap,
    Effect.gen(function* () {
      const config = yield* Config
      const permission = yield* Permission
      const projects = yield* Project
      const question = yield* Question
      return InstanceBootstrap.of({
        locate: Effect.fn("InstanceBootstrap.locate")(function* (directory) {
          const { project, sandbox } = yield* projects.fromDirectory(directory)
          const { id, worktree, vcs } = project
          return { worktree: sandbox, project: { id, worktree, ...(vcs !== undefined && { vcs }) } }
        }),
        run: Effect.fn("InstanceBootstrap")(function* () {
          const { directory } = yield* currentInstance
          yield* Effect.logInfo("bootstrapping", { directory })
          yield* config.get()
          // Made before any turn, these are closed after all turns: an ask that ends with its turn is no answer.
          yield* permission.list()
          yield* question.list()
        })
      })
    })
  ),
  dependencies: [Config.node, Permission.node, Project.node, Question.node]
})

/** What the HTTP API is built on; each of these brings along what it needs itself. */
const services = LayerNode.group([
  Agent.node,
  Auth.node,
  Config.node,
  EventV2Bridge.node,
  MessageV2.node,
  Permission.node,
  Provider.node,
  Question.node,
  Session.node,
  SessionPrompt.node,
  SessionStatus.node,
  SessionTodo.node,
  // Closed first, so that every open folder still has its services while it closes.
  InstanceStore.node
])

export const AppLayer = LayerNode.compile(services, [[InstanceBootstrap.node, bootstrap]])

/** Builds the services when the first of them is used, and closes them with `dispose`. */
export const makeAppRuntime = (log: LogOptions) => ManagedRuntime.make(AppLayer.pipe(Layer.provideMerge(logging(log))))
