// Runs a language server, and speaks JSON-RPC with it over standard input and output.

import { Deferred, type Duration, Effect } from "effect"
import { createMessageConnection } from "vscode-jsonrpc/node"
import { LSPError } from "#server/lsp/error.ts"
import { type Command, type Environment, programEnvironment } from "#server/lsp/program.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Process } from "#server/runtime/process/process.ts"
import { captureStderrTail } from "#server/runtime/process/stderr-tail.ts"
import { descendants, endTree, killAtExit } from "#server/runtime/process/tree.ts"

export interface Connection {
  /** Fails if the server returns an error, exits or doesn't answer in time. */
  readonly request: (method: string, params: object, timeout: Duration.Input) => Effect.Effect<unknown, LSPError>
  /** Keeps the order of messages. Doesn't wait until the server has read them, because it may have stopped reading. */
  readonly notify: (method: string, params: object) => void
  /** Handles the server's requests and notifications of this method. */
  readonly on: (method: string, handler: (params: unknown) => unknown) => void
  /** Fails with the end of the server's error output when the server has exited. */
  readonly failWhenLost: Effect.Effect<never, LSPError>
}

/** Starts the server. Closing the scope ends it and all of its child processes. */
export const connect = (command: Command, cwd: string, env?: Environment) =>
  Effect.acquireRelease(Effect.try({ try: () => open(command, cwd, env), catch: toError }), ({ close }) => close).pipe(
    Effect.map(({ connection }) => connection)
  )

const toError = (cause: unknown) => new LSPError({ message: errorMessage(cause) })

function open(command: Command, cwd: string, env?: Environment) {
  const pipes = { stdin: "pipe", stdout: "pipe", stderr: "pipe" } as const
  const child = Process.spawn(command, { cwd, env: programEnvironment(env), ...pipes, detached: true })
  const release = killAtExit(...(child.pid === undefined ? [] : [-child.pid]))
  const rpc = createMessageConnection(child.stdout!, child.stdin!)

  const stderrTail = captureStderrTail(child.stderr!)
  const connectionFailure = Deferred.makeUnsafe<never, LSPError>()
  const failWhenLost = Deferred.await(connectionFailure)
  const failConnection = (message: string) =>
    void Deferred.doneUnsafe(connectionFailure, Effect.fail(new LSPError({ message })))
  void child.exited
    .then((code) => `The language server ended with code ${code}. ${stderrTail()}`.trim(), errorMessage)
    .then(failConnection)
  // The process can outlive its connection. If it exits at once, the exit is reported instead, because it has an error
  // output.
  rpc.onClose(() => setTimeout(failConnection, 250, "The language server has closed its connection.").unref())
  rpc.listen()

  const connection: Connection = {
    request: (method, params, timeout) =>
      Effect.tryPromise({ try: async () => rpc.sendRequest<unknown>(method, params), catch: toError }).pipe(
        Effect.raceFirst(failWhenLost),
        Effect.timeoutOrElse({
          duration: timeout,
          orElse: () => new LSPError({ message: `The language server did not answer "${method}" in time.` })
        })
      ),
    // Writing fails only if the server has exited, which `failWhenLost` reports.
    notify: (method, params) => void (async () => rpc.sendNotification(method, params))().catch(() => {}),
    on: (method, handler) => {
      rpc.onRequest(method, handler)
      rpc.onNotification(method, (params: unknown) => void handler(params))
    },
    failWhenLost
  }

  /** Gives the server time to save caches and remove locks. */
  const requestShutdown = Effect.tryPromise(async () => {
    await rpc.sendRequest("shutdown")
    await rpc.sendNotification("exit")
    await child.exited
  }).pipe(Effect.timeout("500 millis"), Effect.ignore)

  const close = Effect.gen(function* () {
    const { pid } = child
    if (pid === undefined) return
    // Listed before the server ends: afterwards its child processes can't be found.
    const helpers = yield* Effect.promise(() => descendants(pid))
    const releaseHelpers = killAtExit(...helpers)
    if (!Deferred.isDoneUnsafe(connectionFailure)) yield* requestShutdown
    yield* Effect.promise(() => Promise.all([pid, ...helpers].map((one) => endTree(one))))
    releaseHelpers()
  }).pipe(
    Effect.ensuring(
      Effect.sync(() => {
        release()
        rpc.dispose()
        for (const stream of child.stdio) stream?.destroy()
      })
    )
  )

  return { connection, close }
}
