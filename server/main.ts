// The program: reads its arguments, opens the door, and closes it when it is told to.

import "effect/schema/SchemaJITCompiler/enable"
import { parseArgs } from "node:util"
import { Cause, Exit } from "effect"
import { makeAppRuntime } from "#server/app.ts"
import { Server } from "#server/http/server.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { Flag } from "#server/runtime/flag.ts"
import { logLevels } from "#server/runtime/log.ts"
import { version } from "#server/runtime/version.ts"
import { welcome } from "#server/welcome.ts"

const usage = `Usage: npm start -- [options]

  --hostname NAME    address to listen on (default 127.0.0.1)
  --port NUMBER      port to listen on (default 4777; 0 picks a free one)
  --print-logs       write the log to the terminal too
  --log-level LEVEL  debug, info, warn or error (default info)
  --version          print the version and end`

const fail: (text: string) => never = (text) => {
  console.error(text)
  process.exit(1)
}

const readOptions = () => {
  try {
    return parseArgs({
      options: {
        hostname: { type: "string", default: "127.0.0.1" },
        port: { type: "string", default: "4777" },
        "print-logs": { type: "boolean", default: false },
        "log-level": { type: "string", default: "info" },
        version: { type: "boolean" },
        help: { type: "boolean" },
        welcome: { type: "boolean" }
      }
    }).values
  } catch (error) {
    return fail(`${errorMessage(error)}\n\n${usage}`)
  }
}

const isLevel = (text: string): text is keyof typeof logLevels => text in logLevels

const { hostname, "print-logs": print, "log-level": level, ...options } = readOptions()
if (options.help === true || options.version === true) {
  console.log(options.help === true ? usage : version)
  process.exit()
}
const port = /^\d+$/.test(options.port) && Number(options.port) < 65_536 ? Number(options.port) : undefined
if (port === undefined) fail(`"${options.port}" is no port number.`)
if (!isLevel(level)) fail(`"${level}" is no log level; there are ${Object.keys(logLevels).join(", ")}.`)

const isLoopback = ["localhost", "::1"].includes(hostname) || hostname.startsWith("127.")
if (!isLoopback && !Flag.KESTRUNE_SERVER_PASSWORD) {
  fail("Whoever reaches the server can run commands here. Set KESTRUNE_SERVER_PASSWORD to listen beyond this computer.")
}

const runtime = makeAppRuntime({ level, print })
const started = await runtime.runPromiseExit(Server.listen({ hostname, port }))
if (Exit.isFailure(started)) fail(`The server could not start. ${errorMessage(Cause.squash(started.cause))}`)
const { url, stop } = started.value

// Work that ignores the end is cut off: whoever stops the server waits for two seconds at most.
const end = async () => {
  const closed = runtime.runPromise(stop()).then(() => runtime.dispose())
  await Promise.race([closed, new Promise((late) => setTimeout(late, 1800))])
  process.exit(0)
}
for (const signal of ["SIGINT", "SIGTERM"] as const) process.once(signal, end)

console.log(`kestrune server listening on ${url}`)
if (options.welcome === true) console.error(`\n${await runtime.runPromise(welcome(url))}`)
