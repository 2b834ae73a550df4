// Routes for the whole server, which need no open folder.

import { Effect, Schema } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { generateID } from "#common/identifier.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { ConfigPatch } from "#common/records/config/patch.ts"
import { Event } from "#common/records/event.ts"
import { GlobalHealth, GlobalUpgradeInput, GlobalUpgradeResult } from "#common/records/server.ts"
import { Config } from "#server/config/config.ts"
import { Installation } from "#server/config/installation/installation.ts"
import { openStream } from "#server/http/event-stream.ts"
import { api, operation } from "#server/http/route.ts"
import { withoutSecretKeys } from "#server/http/routes/config.ts"
import { GlobalEventSchema } from "#server/http/routes/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { version } from "#server/runtime/version.ts"

/**
 * The upgrade endpoint declares only its success. Its replies with status 400 and 500 are built by
 * hand in `upgradeFailedResponse` and therefore don't appear among the declared errors.
 */
export const GlobalGroup = HttpApiGroup.make("global")
  .add(
    HttpApiEndpoint.get("health", "/global/health", { success: GlobalHealth }).annotateMerge(
      operation("global.health", "Get health")
    ),
    // The response has no process id. Clients recognise a server of the second generation by it.
    HttpApiEndpoint.get("readiness", "/api/health", { success: GlobalHealth }).annotateMerge(
      operation("v2.health.get", "Get readiness", "Check whether the API server is ready to accept requests.")
    ),
    HttpApiEndpoint.get("event", "/global/event", {
      query: { brief: Schema.optionalKey(Schema.Boolean) },
      success: HttpApiSchema.StreamSse({ data: GlobalEventSchema })
    }).annotateMerge(
      operation(
        "global.event",
        "Get global events",
        'With "brief=true" without "sync" items, and without the "url" of large attachments, which the message has.'
      )
    ),
    HttpApiEndpoint.get("configGet", "/global/config", {
      success: ConfigInfo.annotate({ description: "Get global config info" })
    }).annotateMerge(operation("global.config.get", "Get global configuration")),
    HttpApiEndpoint.patch("configUpdate", "/global/config", {
      payload: ConfigPatch,
      success: ConfigInfo.annotate({ description: "Successfully updated global config" })
    }).annotateMerge(operation("global.config.update", "Update global configuration")),
    HttpApiEndpoint.post("dispose", "/global/dispose", {
      success: Schema.Boolean.annotate({ description: "Global disposed" })
    }).annotateMerge(operation("global.dispose", "Dispose instance")),
    HttpApiEndpoint.post("upgrade", "/global/upgrade", {
      payload: GlobalUpgradeInput,
      success: GlobalUpgradeResult.annotate({ description: "Upgrade result" })
    }).annotateMerge(operation("global.upgrade", "Upgrade kestrune"))
  )
  .annotateMerge(OpenApi.annotations({ title: "global", description: "Global server routes." }))

/**
 * Both health routes return this one object, so their answers can't differ. The version is that of
 * the running process and stays the same after an upgrade until the server restarts. `as const`
 * keeps the type of `healthy` at the literal true.
 */
const healthy = { healthy: true, version } as const

export const GlobalHandlers = HttpApiBuilder.group(api.add(GlobalGroup), "global", (handlers) =>
  handlers.handleAll({
    health: Effect.fn("GlobalHttpApi.health")(() => Effect.succeed(healthy)),
    readiness: Effect.fn("GlobalHttpApi.readiness")(() => Effect.succeed(healthy)),
    event: Effect.fn("GlobalHttpApi.event")(({ query: { brief = false } }) => openStream({ isBrief: brief })),
    configGet: Effect.fn("GlobalHttpApi.configGet")(function* () {
      // Both handlers that return a configuration pass it through `withoutSecretKeys`; one added
      // later has to do the same.
      return withoutSecretKeys(yield* Config.use((config) => config.getGlobal()))
    }),
    // Uninterruptible: if the client disconnects, the file must not be changed while open folders keep their old
    // settings.
    configUpdate: Effect.fn("GlobalHttpApi.configUpdate")(function* ({ payload }) {
      const config = yield* Config
      const store = yield* InstanceStore
      // The update comes first, since folders opened again after the disposal should find the new
      // settings. A failure becomes a defect, and then no folder is disposed of.
      const { info, needsRestart } = yield* Effect.orDie(config.updateGlobal(payload))
      // The response doesn't wait for the folders to close. A detached fiber isn't tied to the
      // request, whose end would interrupt an ordinary child. `startImmediately` begins the
      // disposal now instead of at a later turn of the scheduler.
      if (needsRestart) yield* Effect.forkDetach(store.disposeAll(), { startImmediately: true })
      return withoutSecretKeys(info)
    }, Effect.uninterruptible),
    dispose: Effect.fn("GlobalHttpApi.dispose")(function* () {
      // Unlike in `configUpdate`, the disposal is awaited here, so the client gets true once it
      // has finished.
      yield* InstanceStore.use((store) => store.disposeAll())
      return true
    }, Effect.uninterruptible),
    // Uninterruptible: an installation must complete if the client disconnects.
    upgrade: Effect.fn("GlobalHttpApi.upgrade")(function* ({ payload: { target } }) {
      const installation = yield* Installation
      const method = yield* installation.method()
      // Without a known method there is no way to install, so this returns before `upgrade` is
      // called and no event is published.
      if (method === "unknown") return upgradeFailedResponse(400, "Unknown installation method")
      // `match` turns both outcomes into a response, so a failed installation reaches the client
      // as a 500 with its message and not as an error of the endpoint.
      return yield* installation.upgrade(method, target).pipe(
        Effect.match({
          onFailure: ({ message }) => upgradeFailedResponse(500, message),
          onSuccess: () => {
            // The event is published before the response is made, so a client that has its answer
            // can count on the event having been emitted. Both name the requested target; the
            // installed version isn't read back.
            announceUpgrade(target)
            return HttpServerResponse.jsonUnsafe({ success: true, version: target } satisfies GlobalUpgradeResult)
          }
        })
      )
    }, Effect.uninterruptible)
  })
)

/** These errors have a format of their own. */
const upgradeFailedResponse = (status: number, error: string) =>
  HttpServerResponse.jsonUnsafe({ success: false, error } satisfies GlobalUpgradeResult, { status })

/**
 * The parameter hides the imported `version` of the running server: what is announced is the
 * version just installed.
 */
function announceUpgrade(version: string) {
  const { type } = Event.InstallationUpdated
  // The event belongs to no folder, so "global" takes the place of a directory path. Each one gets
  // a new id.
  GlobalBus.emit({ directory: "global", payload: { id: generateID("event"), type, properties: { version } } })
}
