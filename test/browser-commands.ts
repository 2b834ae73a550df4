// Runs the real server, a scripted model and a relay for tests that run in the browser. Their client is
// renderer/test/server.ts.

import { randomUUID } from "node:crypto"
import { Effect, Exit, Scope } from "effect"
import { latexBackend } from "#test/local/for-browser.ts"
import { type ServerOptions, startServer } from "#test/server.ts"
import { type Reply, type ReplyItem, startModel } from "#test/stand-in/model.ts"
import { startRelay } from "#test/stand-in/relay.ts"
import { startShareService } from "#test/stand-in/share.ts"

type BackendOptions = Omit<ServerOptions, "model"> & { readonly hasShareService?: boolean }

const backend = Effect.fn("backend")(function* ({ hasShareService, config, ...options }: BackendOptions) {
  const model = yield* startModel
  const enterprise = hasShareService && { enterprise: { url: (yield* startShareService).url } }
  const server = yield* startServer({ ...options, config: { ...config, ...enterprise }, model: model.url })
  const address = () => server.address("/").origin
  const relay = yield* startRelay(address)

  const gates = new Map<string, PromiseWithResolvers<void>>()
  const gate = (name: string) => gates.get(name) ?? gates.set(name, Promise.withResolvers()).get(name)!
  const withGate = (said: ReplyItem | { readonly gate: string }): ReplyItem =>
    typeof said === "object" && "gate" in said ? { wait: gate(said.gate).promise } : said

  const { cut, mend, freeze, split } = relay
  const actions = {
    say: (...replies: Reply[]) =>
      model.say(...replies.map((reply) => (Array.isArray(reply) ? reply.map(withGate) : reply))),
    open: (name: string) => gate(name).resolve(),
    modelRequests: () => model.requests.map(({ body }) => body),
    modelHeaders: () => model.requests.map(({ headers }) => headers),
    crash: server.crash,
    address,
    requests: () => relay.requests,
    cut,
    mend,
    freeze,
    split
  }
  return { url: relay.url, directory: server.project, actions }
})

const running = new Map<string, { readonly scope: Scope.Closeable; readonly actions: object }>()

export const commands = {
  startBackend: (_context: unknown, options: BackendOptions) => start(backend(options)),
  startLatexBackend: () => start(latexBackend()),
  callBackend: (_context: unknown, id: string, action: string, input: unknown[]): unknown =>
    Reflect.get(running.get(id)!.actions, action)(...input),
  async stopBackend(_context: unknown, id: string) {
    await Effect.runPromise(Scope.close(running.get(id)!.scope, Exit.void))
    running.delete(id)
  }
}

async function start(
  starting: Effect.Effect<{ url: string; directory: string; actions: object }, unknown, Scope.Scope>
) {
  const id = randomUUID()
  const scope = Scope.makeUnsafe()
  const { actions, ...facts } = await Effect.runPromise(Scope.provide(starting, scope))
  running.set(id, { scope, actions })
  return { id, ...facts }
}
