// Runs the real server, a scripted model and a relay for tests that run in the browser. Their client is
// renderer/test/server.ts. The program is started by test/browser-commands.ts.

import { randomUUID } from "node:crypto"
import { Effect, Exit, Scope } from "effect"
import { latexBackend } from "#test/local/for-browser.ts"
import { type ServerOptions, startServer } from "#test/server.ts"
import { type Reply, type ReplyItem, startModel } from "#test/stand-in/model.ts"
import { startRelay } from "#test/stand-in/relay.ts"
import { startShareService } from "#test/stand-in/share.ts"

/**
 * The model is left out because each backend starts its own and passes its address to the server.
 */
type BackendOptions = Omit<ServerOptions, "model"> & { readonly hasShareService?: boolean }

const backend = Effect.fn("backend")(function* ({ hasShareService, config, ...options }: BackendOptions) {
  const model = yield* startModel
  // Without a share service this is false or undefined, and spreading it below adds nothing. With
  // one, it replaces any enterprise setting in the given config.
  const enterprise = hasShareService && { enterprise: { url: (yield* startShareService).url } }
  const server = yield* startServer({ ...options, config: { ...config, ...enterprise }, model: model.url })
  const address = () => server.address("/").origin
  const relay = yield* startRelay(address)

  const gates = new Map<string, PromiseWithResolvers<void>>()
  // Whoever names a gate first creates it, so a test may open it before or after the reply that
  // waits for it. An opened gate stays open: later replies with that name pass at once.
  const gate = (name: string) => gates.get(name) ?? gates.set(name, Promise.withResolvers()).get(name)!
  // A promise cannot be sent between processes, so tests send a gate's name, and it is turned into
  // a promise here.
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
  // The browser gets the relay's address, not the server's, so that cutting or freezing the relay
  // affects its requests.
  return { url: relay.url, directory: server.project, actions }
})

/**
 * The actions are functions and cannot leave this process; callers hold only the id and name the
 * action they want.
 */
const running = new Map<string, { readonly scope: Scope.Closeable; readonly actions: object }>()

const commands = {
  startBackend: (options: BackendOptions) => start(backend(options)),
  startLatexBackend: () => start(latexBackend()),
  callBackend: (id: string, action: string, input: unknown[]): unknown =>
    Reflect.get(running.get(id)!.actions, action)(...input),
  async stopBackend(id: string) {
    await Effect.runPromise(Scope.close(running.get(id)!.scope, Exit.void))
    running.delete(id)
  }
}

export type BackendCommand = keyof typeof commands
export type Question = { readonly id: number; readonly command: BackendCommand; readonly input: unknown[] }
export type Answer = { readonly id: number; readonly value?: unknown; readonly error?: unknown }

/**
 * The scope is made by hand so that the servers outlive the effect that starts them. They run
 * until stopBackend closes it.
 */
async function start(
  starting: Effect.Effect<{ url: string; directory: string; actions: object }, unknown, Scope.Scope>
) {
  const id = randomUUID()
  const scope = Scope.makeUnsafe()
  const { actions, ...facts } = await Effect.runPromise(Scope.provide(starting, scope))
  running.set(id, { scope, actions })
  return { id, ...facts }
}

async function answer({ id, command, input }: Question): Promise<Answer> {
  // The await has to be inside the try, or a rejected promise would escape the catch and the
  // caller would get no answer.
  try {
    return { id, value: await Reflect.apply(commands[command], undefined, input) }
  } catch (error) {
    return { id, error }
  }
}

// Questions are not queued: a slow one does not hold up the next, and answers can arrive in
// another order. The id pairs them.
process.on("message", async (question: Question) => process.send!(await answer(question)))
// The channel closes when the parent ends, so the backends still running are stopped here before
// the process exits.
process.once("disconnect", async () => {
  await Promise.all([...running.keys()].map(commands.stopBackend))
  process.exit()
})
