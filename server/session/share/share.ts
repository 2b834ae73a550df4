// Shares conversations on public pages that are kept up to date.

import { Context, Effect, Layer, Schema } from "effect"
import type { Session as SessionRecord } from "#common/records/session.ts"
import { Config, shareModeOf } from "#server/config/config.ts"
import { Session } from "#server/history/session/session.ts"
import type { NotFoundError } from "#server/runtime/error/not-found.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { ShareNext } from "#server/session/share/next.ts"
import type { Share, ShareServiceError } from "#server/session/share/service.ts"

export class SharingDisabledError extends Schema.TaggedError<SharingDisabledError>()("SharingDisabledError", {}) {
  override get message() {
    return "Sharing is disabled in configuration"
  }
}

type ShareError = SharingDisabledError | ShareServiceError | NotFoundError

export class SessionShare extends Context.Service<
  SessionShare,
  {
    readonly share: (sessionID: string) => Effect.Effect<Pick<Share, "url">, ShareError>
    readonly unshare: (sessionID: string) => Effect.Effect<void, ShareServiceError | NotFoundError>
    /** Creates a session, and shares it in the background if the settings share all conversations. */
    readonly create: Session["Service"]["create"]
  }
>()("@kestrune/SessionShare") {
  static readonly layer = Layer.effect(SessionShare, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionShare,
    layer: SessionShare.layer,
    dependencies: [Config.node, RuntimeFlags.node, Session.node, ShareNext.node]
  })
}

function* make() {
  const config = yield* Config
  const { autoShare } = yield* RuntimeFlags
  const copies = yield* ShareNext
  const scope = yield* Effect.scope
  const sessions = yield* Session

  const share = Effect.fn("SessionShare.share")(function* (sessionID: string) {
    if ((yield* config.get()).share === "disabled") return yield* new SharingDisabledError()
    const { url } = yield* copies.create(sessionID)
    yield* sessions.setShare({ sessionID, share: { url } })
    return { url }
  })

  return SessionShare.of({
    share,
    unshare: Effect.fn("SessionShare.unshare")(function* (sessionID) {
      yield* copies.remove(sessionID)
      yield* sessions.setShare({ sessionID })
    }),
    create: Effect.fn("SessionShare.create")(function* (input): Effect.fn.Return<SessionRecord> {
      const session = yield* sessions.create(input)
      if (session.parentID !== undefined) return session
      if (!autoShare && shareModeOf(yield* config.get()) !== "auto") return session
      yield* Effect.forkIn(Effect.ignore(share(session.id), { log: "Warn" }), scope)
      return session
    })
  })
}
