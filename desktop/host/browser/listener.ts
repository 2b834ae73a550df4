// A server on the loopback address for the window frame's files and the pages of the program's private schemes.

import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import { pipeline } from "node:stream/promises"
import { schemePort } from "#common/network/scheme-port.ts"
import { frameFile } from "#desktop/host/browser/frame-files.ts"
import { answerParcelRequest } from "#desktop/host/browser/parcels.ts"
import { fromBrowserURL, handlerOf } from "#desktop/host/browser/scheme.ts"
import { logFailure } from "#desktop/host/failure.ts"

const frameHost = `localhost:${schemePort + 1}`

/** The address must not change, because the browser remembers from where the frame was installed. */
export const installAddress = `http://${frameHost}/`

/** Starts the server. Returns the resolver rules that direct the browser to it. */
export async function listen(): Promise<string> {
  const server = createServer((request, response) => {
    serve(request, response).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "ERR_STREAM_PREMATURE_CLOSE") logFailure(`serve ${request.url}`)(error)
      response.destroy()
    })
  })
  await once(server.listen(0, "127.0.0.1").unref(), "listening")
  const address = server.address()
  if (typeof address !== "object" || !address) throw new Error("The listener has no port")
  const hosts = [frameHost, `localhost:${schemePort}`, `*.localhost:${schemePort}`]
  return hosts.map((host) => `MAP ${host} 127.0.0.1:${address.port}`).join()
}

async function serve(request: IncomingMessage, response: ServerResponse) {
  const isFrame = request.headers.host === frameHost
  const answer = isFrame
    ? await frameFile(request.url ?? "")
    : ((await answerParcelRequest(request)) ?? (await askProgram(request)))
  if (!answer) return void response.writeHead(404).end()
  response.writeHead(answer.status, Array.from(answer.headers).flat())
  await pipeline(answer.body ?? [], response)
}

async function askProgram(request: IncomingMessage): Promise<Response | undefined> {
  const url = fromBrowserURL(`http://${request.headers.host}${request.url}`)
  const { method = "GET" } = request
  const headers = Object.entries(request.headers).map(([name, value]): [string, string] => [name, String(value)])
  const body = method === "GET" || method === "HEAD" ? null : request
  return handlerOf(url)?.(new Request(url, { method, headers, body, duplex: "half" }))
}
