// Requests of the server to a terminal interface.

import { Effect, Schema } from "effect"

const DEFAULT_TOAST_DURATION = 5000

export const TuiCommand = Schema.Union([
  Schema.Literals([
    "session.list",
    "session.new",
    "session.share",
    "session.interrupt",
    "session.compact",
    "session.page.up",
    "session.page.down",
    "session.line.up",
    "session.line.down",
    "session.half.page.up",
    "session.half.page.down",
    "session.first",
    "session.last",
    "prompt.clear",
    "prompt.submit",
    "agent.cycle"
  ]),
  Schema.String
])

export const Toast = Schema.Struct({
  title: Schema.optionalKey(Schema.String),
  message: Schema.String,
  variant: Schema.Literals(["info", "success", "warning", "error"]),
  duration: Schema.Int.check(Schema.isGreaterThan(0))
    .annotate({ description: "Duration in milliseconds" })
    .pipe(Schema.withDecodingDefaultKey(Effect.succeed(DEFAULT_TOAST_DURATION)))
})
