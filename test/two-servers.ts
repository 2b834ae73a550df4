// Two servers, each with its own clone of one repository. The second is a workspace of the first.

import { execFileSync } from "node:child_process"
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import type { StoredMessage } from "#common/records/message.ts"
import { newRepository } from "#test/repository.ts"
import { startServer, type TestServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { startRelay } from "#test/stand-in/relay.ts"

export const workspaceID = "wrk_0123456789abABCDEFGHIJKLMN"
const passwords = { local: "ours", remote: "theirs" }
export const login = (password: string) => ({ authorization: `Basic ${btoa(`kestrune:${password}`)}` })

/** Makes the server at this address a workspace of the project, with the type "peer". */
export function addPeer(project: string, url: string, password: string) {
  mkdirSync(join(project, ".kestrune/plugin"), { recursive: true })
  const adapter = `export default { id: "peers", server: async () => ({ workspace: { peer: {
    name: "Peer", description: "Another computer",
    configure: (candidate) => candidate, create: () => {}, list: () => [], remove: () => {},
    target: () => ({ type: "remote", url: ${JSON.stringify(url)}, headers: ${JSON.stringify(login(password))} })
  } } }) }`
  writeFileSync(join(project, ".kestrune/plugin/peers.js"), adapter)
}

export const twoServers = Effect.gen(function* () {
  const model = yield* startModel
  const here = newRepository("echo .kestrune > .gitignore; echo 原文 > 论文.tex")
  const there = join(newRepository(), "副本")
  execFileSync("git", ["clone", "-q", here, there])
  const start = (project: string, password: string, more = {}) => {
    const environment = { KESTRUNE_EXPERIMENTAL_WORKSPACES: "1", KESTRUNE_SERVER_PASSWORD: password, ...more }
    return startServer({ model: model.url, project, environment })
  }
  const remote = yield* start(there, passwords.remote, { KESTRUNE_WORKSPACE_ID: workspaceID })
  const line = yield* startRelay(() => remote.address("/").origin)
  addPeer(here, line.url, passwords.remote)
  const local = yield* start(here, passwords.local)

  const ask = requestTo(local, passwords.local)
  const askThere = requestTo(remote, passwords.remote)
  return {
    model,
    here,
    there,
    remote,
    local,
    line,
    passwords,
    ask,
    askThere,
    follow: () => ask("POST", "/experimental/workspace", { id: workspaceID, type: "peer" }),
    /** Moves a session, by default to the project's own checkout. */
    move: (sessionID: string, id: string | null = null, more = {}) =>
      ask("POST", "/experimental/workspace/warp", { id, sessionID, ...more }),
    prompt: (sessionID: string, text: string) =>
      ask<StoredMessage>("POST", `/session/${sessionID}/message`, { parts: [{ type: "text", text }] })
  }
})

const requestTo =
  (server: TestServer, password: string) =>
  async <A>(method: string, path: string, body?: unknown): Promise<A> => {
    const response = await fetch(server.address(path), {
      method,
      headers: { "content-type": "application/json", ...login(password) },
      ...(body !== undefined && { body: JSON.stringify(body) })
    })
    const text = await response.text()
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`)
    return (text === "" ? undefined : JSON.parse(text)) as A
  }

/** The texts of a conversation, as this server has them. */
export const textsOfSession = async (ask: ReturnType<typeof requestTo>, sessionID: string) =>
  (await ask<readonly StoredMessage[]>("GET", `/session/${sessionID}/message`)).map(textOf)
