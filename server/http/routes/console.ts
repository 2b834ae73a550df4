// Routes for the organisations of console servers.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ConsoleOrg, ConsoleState, ConsoleSwitch } from "#common/records/console.ts"
import { Account } from "#server/config/account/account.ts"
import { Config } from "#server/config/config.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"

const query = WorkspaceRoutingQuery

export const ConsoleGroup = HttpApiGroup.make("console")
  .add(
    HttpApiEndpoint.get("get", "/experimental/console", { query, success: ConsoleState }).annotateMerge(
      operation(
        "experimental.console.get",
        "Get console state",
        "The organisation whose settings are in use, and the providers that they bring."
      )
    ),
    HttpApiEndpoint.get("orgs", "/experimental/console/orgs", {
      query,
      success: Schema.Array(ConsoleOrg)
    }).annotateMerge(operation("experimental.console.listOrgs", "List console organisations")),
    HttpApiEndpoint.post("switch", "/experimental/console/switch", {
      query,
      payload: ConsoleSwitch,
      success: Schema.Boolean,
      error: badRequest
    }).annotateMerge(operation("experimental.console.switchOrg", "Use another console organisation"))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "console" }))

export const ConsoleHandlers = HttpApiBuilder.group(api.add(ConsoleGroup), "console", (handlers) =>
  handlers.handleAll({
    get: Effect.fn("ConsoleHttpApi.get")(() => Config.use((config) => config.getConsoleState())),
    orgs: Effect.fn("ConsoleHttpApi.orgs")(() => Effect.orDie(Account.use((account) => account.orgs()))),
    // This changes the settings of every open folder.
    switch: Effect.fn("ConsoleHttpApi.switch")(function* ({ payload: { accountID, orgID } }) {
      yield* Account.use((account) => account.use(accountID, orgID)).pipe(
        Effect.mapError(({ message }) => new BadRequest({ message }))
      )
      const store = yield* InstanceStore
      yield* Effect.forkDetach(store.disposeAll(), { startImmediately: true })
      return true
    }, Effect.uninterruptible)
  })
)
