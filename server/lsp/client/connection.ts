// A language server's process, and JSON-RPC over its standard streams.

import { Deferred, type Duration, Effect } from "effect"
import { createMessageConnection } from "vscode-jsonrpc/node"
import { LSPError } from "#server/lsp/error.ts"
import { type Command, type Environment, programEnvironment } from "#server/lsp/program.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { lastWords } from "#server/runtime/process/last-words.ts"
import { Process } from "#server/runtime/process/process.ts"
import { descendants, endTree, killAtExit } from "#server/runtime/process/tree.ts"

export interface Connection {
  /** Fails when the server refuses, dies or doesn't answer in time; a late answer is dropped. */
  readonly request: (method: string, params: object, timeout: Duration.Input) => Effect.Effect<unknown, LSPError>
  /** Keeps the order and doesn't wait: a server that has stopped reading would hold its caller for ever. */
  readonly notify: (method: string, params: object) => void
  /** Answers the server's requests, or takes its notifications, of one method. */
  readonly on: (method: string, handler: (params: unknown) => unknown) => void
  /** Fails, with the server's last words, once it is gone. */
  readonly lost: Effect.Effect<never, LSPError>
}

/** Starts the server. It ends with the scope, and so does all that it has started. */
export const connect = (command: Command, cwd: string, env?: Environment) =>
  Effect.acquireRelease(Effect.try({ try: () => open(command, cwd, env), catch: toError }), ({ close }) => close).pipe(
    Effect.map(({ connection }) => connection)
  )

const toError = (cause: unknown) => new LSPError({ message: errorMessage(cause) })

function open(command: Command, cwd: string, env?: Environment) {
  const pipes = { stdin: "pipe", stdout: "pipe", stderr: "pipe" } as const
  const child = Process.spawn(command, { cwd, env: programEnvironment(env), ...pipes, detached: true })
  const spare = killAtExit(...(child.pid === undefined ? [] : [-child.pid]))
  const rpc = createMessageConnection(child.stdout!, child.stdin!)

  const reasons = lastWords(child.stderr!)
  const loss = Deferred.makeUnsafe<never, LSPError>()
  const lost = Deferred.await(loss)
  const lose = (message: string) => void Deferred.doneUnsafe(loss, Effect.fail(new LSPError({ message })))
  void child.exited
    .then((code) => `The language server ended with code ${code}. ${reasons()}`.trim(), errorMessage)
    .then(lose)
  // It may live on without its connection. An exit that follows at once says more.
  rpc.onClose(() => setTimeout(lose, 250, "The language server has closed its connection.").unref())
  rpc.listen()

  const connection: Connection = {
    request: (method, params, timeout) =>
      Effect.tryPromise({ try: async () => rpc.sendRequest<unknown>(method, params), catch: toError }).pipe(
        Effect.raceFirst(lost),
        Effect.timeoutOrElse({
          duration: timeout,
          orElse: () => new LSPError({ message: `The language server did not answer "${method}" in time.` })
        })
      ),
    // Only a server that is gone can't be written to, and `lost` tells of that.
    notify: (method, params) => void (async () => rpc.sendNotification(method, params))().catch(() => {}),
    on: (method, handler) => {
      rpc.onRequest(method, handler)
      rpc.onNotification(method, (params: unknown) => void handler(params))
    },
    lost
  }

  /** Lets the server save its caches and remove its locks. */
  const askToEnd = Effect.tryPromise(async () => {
    await rpc.sendRequest("shutdown")
    await rpc.sendNotification("exit")
    await child.exited
  }).pipe(Effect.timeout("500 millis"), Effect.ignore)

  const close = Effect.gen(function* () {
    const { pid } = child
    if (pid === undefined) return
    // Once it has ended, nothing tells any more which processes were its children.
    const helpers = yield* Effect.promise(() => descendants(pid))
    const spareHelpers = killAtExit(...helpers)
    if (!Deferred.isDoneUnsafe(loss)) yield* askToEnd
    yield* Effect.promise(() => Promise.all([pid, ...helpers].map((one) => endTree(one))))
    spareHelpers()
  }).pipe(
    Effect.ensuring(
      Effect.sync(() => {
        spare()
        rpc.dispose()
        for (const stream of child.stdio) stream?.destroy()
      })
    )
  )

  return { connection, close }
}
