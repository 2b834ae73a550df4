// Language servers: diagnostics for the files that the agent writes, and queries about code.

import { Context, Effect, Layer } from "effect"
import type { LspStatus } from "#common/records/lsp.ts"
import { Config } from "#server/config/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import type { WaitMode } from "#server/lsp/client/diagnostics.ts"
import { type Diagnostics, mergeByFile } from "#server/lsp/diagnostic.ts"
import { LSPError } from "#server/lsp/error.ts"
import type { Pool, Run } from "#server/lsp/pool.ts"
import { type Query, questions } from "#server/lsp/query.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/** All paths are absolute. */
export class LSP extends Context.Service<
  LSP,
  {
    readonly init: () => Effect.Effect<void>
    readonly status: () => Effect.Effect<readonly LspStatus[]>
    /** Whether a server for this file is running or starting. */
    readonly hasClients: (path: string) => Effect.Effect<boolean>
    /**
     * Opens or updates the file in its language servers. With a mode, it waits a few seconds at most until
     * `diagnostics` is up to date for the file. Without one, it only starts the servers in advance.
     */
    readonly touchFile: (path: string, mode?: WaitMode) => Effect.Effect<void>
    /** Contains only files that have diagnostics. */
    readonly diagnostics: () => Effect.Effect<Diagnostics>
    /**
     * Returns the results of all servers in one list. Fails if every server fails, which differs from an empty result.
     */
    readonly query: (query: Query) => Effect.Effect<readonly unknown[], LSPError>
  }
>()("@kestrune/LSP") {
  static readonly layer = Layer.effect(LSP, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: LSP,
    layer: LSP.layer,
    dependencies: [Config.node, EventV2Bridge.node, FSUtil.node, Npm.node, RuntimeFlags.node]
  })
}

export const noServerMessage = "No LSP server available for this file type."

function* make() {
  const config = yield* Config
  const fs = yield* FSUtil

  const state = yield* perInstance(
    Effect.gen(function* () {
      const { lsp } = yield* config.get()
      if (!lsp) return yield* Effect.as(Effect.logInfo("all LSPs are disabled"), noPool)
      const { makePool } = yield* Effect.promise(() => import("#server/lsp/pool.ts"))
      return yield* makePool(lsp)
    })
  )
  const serversOf = (path: string) => Effect.flatMap(state, (pool) => pool.servers(path))

  const touchFile = Effect.fn("LSP.touchFile")(function* (path: string, mode?: WaitMode) {
    const touch = Effect.fnUntraced(function* (run: Run) {
      yield* mode === undefined ? run.settled.await : waitForStart(run)
      yield* Effect.catch(run.client?.touch(path, mode) ?? Effect.void, ({ message }) =>
        Effect.logWarning("failed to touch file", { path, serverID: run.id, error: message })
      )
    })
    yield* Effect.forEach(yield* serversOf(path), touch, { concurrency: "unbounded", discard: true })
  })

  const diagnostics = Effect.fn("LSP.diagnostics")(function* () {
    const lists = yield* Effect.forEach((yield* state).clients(), (client) => client.diagnostics())
    const found = [...mergeByFile(lists.flat())].filter(([, list]) => list.length > 0)
    // Servers keep the diagnostics of files that they have read from disk, even after the file is deleted.
    return Object.fromEntries(yield* Effect.filter(found, ([path]) => fs.existsSafe(path), { concurrency: 8 }))
  })

  const query = Effect.fn("LSP.query")(function* (input: Query) {
    const runs = yield* serversOf(input.file)
    const clients =
      input.kind === "workspaceSymbol" ? (yield* state).clients() : runs.flatMap((run) => run.client ?? [])
    if (clients.length === 0) {
      const message = runs.length > 0 ? "The language server is still starting. Try again later." : noServerMessage
      return yield* new LSPError({ message })
    }
    // A linter running beside the main server supports none of these queries, so a single failure is ignored.
    const outcomes = yield* Effect.forEach(clients, (client) => Effect.result(questions[input.kind](input)(client)), {
      concurrency: "unbounded"
    })
    const answers = outcomes.flatMap((outcome) => (outcome._tag === "Success" ? [outcome.success] : []))
    return answers.length > 0 ? answers.flat() : yield* Effect.fromResult(outcomes[0]!)
  })

  return LSP.of({
    init: () => Effect.asVoid(state),
    status: () => Effect.map(state, (pool) => pool.status()),
    hasClients: (path) => Effect.map(serversOf(path), (runs) => runs.length > 0),
    touchFile,
    diagnostics,
    query
  })
}

const noPool: Pool = { servers: () => Effect.succeed([]), clients: () => [], status: () => [] }

const startWaitMs = 5000

/** After this wait, the start continues for later calls. A slow one, such as a download, must not delay every write. */
const waitForStart = ({ settled, startedAt }: Run) =>
  Effect.timeoutOption(settled.await, Math.max(0, Math.min(startWaitMs, startedAt + 2 * startWaitMs - Date.now())))
