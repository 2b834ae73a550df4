// What somebody who has just started the server by hand wants to know next.

import { join } from "node:path"
import { Cause, Effect } from "effect"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Path } from "#server/runtime/global.ts"

/** Tells how to talk to the server, how to connect a model when there is none, or what is wrong with the settings. */
export const welcome = (url: string) =>
  Effect.catchCause(advice(url), (cause) =>
    Effect.succeed(`The settings cannot be read. ${errorMessage(Cause.squash(cause))}`)
  )

const advice = Effect.fnUntraced(function* (url: string) {
  const { provider = {} } = yield* (yield* Config).getGlobal()
  const keys = yield* (yield* Auth).all()
  const hasModel = Object.keys({ ...provider, ...keys }).length > 0
  return hasModel ? conversation(url) : `${connection}\n\n${conversation(url)}`
})

const connection = `No model is connected yet. Put one into ${join(Path.config, "kestrune.jsonc")} and start again:

  {
    "model": "mine/some-model",
    "provider": {
      "mine": {
        "npm": "@ai-sdk/openai-compatible",
        "options": { "baseURL": "https://address.of.your.provider/v1", "apiKey": "{env:MY_KEY}" },
        "models": { "some-model": { "limit": { "context": 128000, "output": 8000 } } }
      }
    }
  }`

const conversation = (url: string) => `A first conversation, in the folder of your project:

  curl "${url}/session" --url-query "directory=$PWD" --json '{}'
  curl "${url}/session/ID/message" --json '{"parts": [{"type": "text", "text": "What is in this folder?"}]}'

Every word as it is written:

  curl -N "${url}/event" --url-query "directory=$PWD"

Ctrl+C ends the server.`
