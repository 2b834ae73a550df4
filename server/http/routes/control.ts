// Routes for the credentials of model providers, and for clients that write to the server's log.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { AuthInfo } from "#common/records/auth.ts"
import { LogInput } from "#common/records/server.ts"
import { Auth } from "#server/config/auth.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { withoutSecrets } from "#server/llm/secrets.ts"
import { logLevels } from "#server/runtime/log.ts"

const text = Schema.String
const AuthParams = { providerID: text }
const LogQuery = WorkspaceRoutingQuery

export const ControlGroup = HttpApiGroup.make("control")
  .add(
    HttpApiEndpoint.put("authSet", "/auth/:providerID", {
      params: AuthParams,
      payload: AuthInfo,
      success: Schema.Boolean.annotate({ description: "Successfully set authentication credentials" })
    }).annotateMerge(operation("auth.set", "Set auth credentials")),
    HttpApiEndpoint.delete("authRemove", "/auth/:providerID", {
      params: AuthParams,
      success: Schema.Boolean.annotate({ description: "Successfully removed authentication credentials" })
    }).annotateMerge(operation("auth.remove", "Remove auth credentials")),
    HttpApiEndpoint.post("log", "/log", {
      query: LogQuery,
      payload: LogInput,
      success: Schema.Boolean.annotate({ description: "Log entry written successfully" })
    }).annotateMerge(operation("app.log", "Write log"))
  )
  .annotateMerge(OpenApi.annotations({ title: "control", description: "Control plane routes." }))

export const ControlHandlers = HttpApiBuilder.group(api.add(ControlGroup), "control", (handlers) =>
  handlers.handleAll({
    authSet: Effect.fn("ControlHttpApi.authSet")(function* ({ params, payload }) {
      yield* Effect.orDie(Auth.use((auth) => auth.set(params.providerID, payload)))
      return true
    }),
    authRemove: Effect.fn("ControlHttpApi.authRemove")(function* ({ params }) {
      yield* Effect.orDie(Auth.use((auth) => auth.remove(params.providerID)))
      return true
    }),
    log: Effect.fn("ControlHttpApi.log")(function* ({ payload: { service, level, message, extra } }) {
      yield* Effect.logWithLevel(logLevels[level])(message, { ...withoutSecrets(extra), service })
      return true
    })
  })
)
