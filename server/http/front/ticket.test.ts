import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { TestClock } from "effect/testing"
import { PtyTickets } from "#server/http/front/ticket.ts"

it.effect("lets a ticket expire after a minute", () =>
  Effect.gen(function* () {
    const tickets = yield* PtyTickets
    const grant = { ptyID: "pty_1", directory: "/论文", workspace: undefined }
    const ticket = yield* tickets.issue(grant)
    yield* TestClock.adjust("59 seconds")
    assert.isTrue(yield* tickets.admits(ticket, grant))
    yield* TestClock.adjust("1 second")
    assert.isFalse(yield* tickets.admits(ticket, grant))
  }).pipe(Effect.provide(PtyTickets.layer))
)
