// Credentials of model providers, and lines that clients add to the server's log.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { JsonRecord } from "#common/json.ts"
import { Auth, AuthInfo } from "#server/config/auth.ts"
import { WorkspaceRoutingQuery } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { withoutSecrets } from "#server/llm/sensitive-name.ts"

const text = Schema.String
const params = { providerID: text }

const logLevels = { debug: "Debug", info: "Info", warn: "Warn", error: "Error" } as const
const LogInput = Schema.Struct({
  service: text.annotate({ description: "Service name for the log entry" }),
  level: Schema.Literals(["debug", "info", "error", "warn"]).annotate({ description: "Log level" }),
  message: text.annotate({ description: "Log message" }),
  extra: Schema.optionalKey(JsonRecord.annotate({ description: "Additional metadata for the log entry" }))
})

export const ControlGroup = HttpApiGroup.make("control")
  .add(
    HttpApiEndpoint.put("authSet", "/auth/:providerID", {
      params,
      payload: AuthInfo,
      success: Schema.Boolean.annotate({ description: "Successfully set authentication credentials" })
    }).annotateMerge(operation("auth.set", "Set auth credentials")),
    HttpApiEndpoint.delete("authRemove", "/auth/:providerID", {
      params,
      success: Schema.Boolean.annotate({ description: "Successfully removed authentication credentials" })
    }).annotateMerge(operation("auth.remove", "Remove auth credentials")),
    HttpApiEndpoint.post("log", "/log", {
      query: WorkspaceRoutingQuery,
      payload: LogInput,
      success: Schema.Boolean.annotate({ description: "Log entry written successfully" })
    }).annotateMerge(operation("app.log", "Write log"))
  )
  .annotateMerge(OpenApi.annotations({ title: "control", description: "Control plane routes." }))

export const ControlHandlers = HttpApiBuilder.group(api.add(ControlGroup), "control", (handlers) =>
  handlers.handleAll({
    authSet: ({ params, payload }) =>
      Auth.use((auth) => auth.set(params.providerID, payload)).pipe(Effect.orDie, Effect.as(true)),
    authRemove: ({ params }) => Auth.use((auth) => auth.remove(params.providerID)).pipe(Effect.orDie, Effect.as(true)),
    log: ({ payload: { service, level, message, extra } }) =>
      Effect.as(Effect.logWithLevel(logLevels[level])(message, { ...withoutSecrets(extra), service }), true)
  })
)
