import { Effect, Layer } from "effect"
import { Agent } from "#server/config/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { MessageV2 } from "#server/history/message.ts"
import { Session } from "#server/history/session.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { Server } from "#server/http/server.ts"
import { Provider } from "#server/provider/provider.ts"
import { InstanceBootstrap, InstanceStore } from "#server/runtime/instance-store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { SessionStatus } from "#server/session/status.ts"
import { Question } from "#server/tool/question.ts"
const make = (i: number): any => ({
  id: `ses_${i}aaaaaaaaaaaaaaaaaaaaaaaaa`, slug: "quiet-heron", projectID: "global", directory: "/home/ann/论文/paper-" + i, title: "关于苍鹭的研究 " + i,
  agent: "build", model: { id: "m1", providerID: "stub" }, version: "0.1.0", cost: 0.0123, tokens: { input: 1, output: 2, reasoning: 0, cache: { read: 1, write: 0 } },
  time: { created: 1766000000000, updated: 1766000000000 + i }
})
const sessions = Array.from({ length: 50 }, (_, i) => make(i))
const bootstrap = LayerNode.make({ service: InstanceBootstrap, layer: Layer.succeed(InstanceBootstrap, { locate: (d) => Effect.succeed({ worktree: d, project: { id: "p", worktree: d } }), run: () => Effect.void }) })
const layer = Layer.mergeAll(
  LayerNode.compile(InstanceStore.node, [[InstanceBootstrap.node, bootstrap]]),
  Layer.mock(Agent, {}), Layer.mock(Auth, {}), Layer.mock(Config, {}), Layer.mock(MessageV2, {}), Layer.mock(SessionTodo, {}), Layer.mock(Provider, {}), Layer.mock(Permission, {}), Layer.mock(SessionPrompt, {}), Layer.mock(SessionStatus, {}), Layer.mock(Question, {}),
  Layer.mock(Session, { list: () => Effect.succeed(sessions) })
)
Effect.runPromise(Effect.gen(function* () {
  const t = performance.now()
  const l = yield* Server.listen({ port: Number(process.env.PORT ?? 4999), hostname: "127.0.0.1", ...(process.env.PW && { password: process.env.PW }) })
  console.log(l.url, Math.round(performance.now() - t), "ms")
  yield* Effect.never
}).pipe(Effect.provide(layer as any)) as any).catch(e => { console.error(e); process.exit(1) })
process.on('SIGTERM', () => process.exit(0))
