import { execFileSync } from "node:child_process"
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { type StoredMessage } from "#common/message.ts"
import { type Session } from "#common/session.ts"
import { type ConnectionStatus, type Workspace } from "#common/workspace.ts"
import { newRepository } from "./repository.ts"
import { startServer, type TestServer, textOf } from "./server.ts"
import { startModel } from "./stand-in/model.ts"
import { refusal } from "./talk.ts"

const workspaceID = "wrk_0123456789abABCDEFGHIJKLMN"
const login = (password: string) => ({ authorization: `Basic ${btoa(`kestrune:${password}`)}` })

/** Tells the server that the other one is a workspace of its project. */
const adapter = (url: string) => `export default { id: "peers", server: async () => ({ workspace: { peer: {
  name: "Peer", description: "Another computer",
  configure: (candidate) => candidate, create: () => {}, list: () => [], remove: () => {},
  target: () => ({ type: "remote", url: ${JSON.stringify(url)}, headers: ${JSON.stringify(login("theirs"))} })
} } }) }`

/** Two computers with a copy each of one repository. */
const twoServers = Effect.gen(function* () {
  const model = yield* startModel
  const here = newRepository("echo 原文 > 论文.tex")
  const there = join(newRepository("true"), "copy")
  execFileSync("git", ["clone", "-q", here, there])
  const environment = { KESTRUNE_EXPERIMENTAL_WORKSPACES: "1" }
  const remote = yield* startServer({
    model: model.url,
    project: there,
    environment: { ...environment, KESTRUNE_WORKSPACE_ID: workspaceID, KESTRUNE_SERVER_PASSWORD: "theirs" }
  })
  mkdirSync(join(here, ".kestrune/plugin"), { recursive: true })
  writeFileSync(join(here, ".kestrune/plugin/peers.js"), adapter(remote.address("/").origin))
  const local = yield* startServer({
    model: model.url,
    project: here,
    environment: { ...environment, KESTRUNE_SERVER_PASSWORD: "ours" }
  })
  return { model, here, there, remote, local, ask: asking(local, "ours"), askThere: asking(remote, "theirs") }
})

const asking =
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

const prompt = (text: string) => ({ parts: [{ type: "text", text }] })
const said = (messages: ReadonlyArray<StoredMessage>) => messages.map(textOf)

it.live("a conversation moves to another server, goes on there, and comes back", () =>
  Effect.gen(function* () {
    const { model, here, ask, askThere } = yield* twoServers
    yield* Effect.promise(async () => {
      model.say("一", "二", "三")
      const workspace = await ask<Workspace>("POST", "/experimental/workspace", { id: workspaceID, type: "peer" })
      assert.deepInclude(workspace, { id: workspaceID, type: "peer", branch: null, extra: null })
      assert.deepStrictEqual(await ask<ReadonlyArray<ConnectionStatus>>("GET", "/experimental/workspace/status"), [
        { workspaceID, status: "connected" }
      ])

      const { id } = await ask<Session>("POST", "/session", {})
      const messages = `/session/${id}/message`
      await ask("POST", messages, prompt("first"))
      await ask("POST", "/experimental/workspace/warp", { id: workspaceID, sessionID: id })
      await ask("POST", messages, prompt("second"))
      assert.deepStrictEqual(said(await askThere(`GET`, messages)), ["first", "一", "second", "二"])
      assert.deepStrictEqual(said(await ask("GET", messages)), ["first", "一", "second", "二"])
      const destination = { sessionID: id, destination: { directory: here } }
      const refused = ask("POST", "/experimental/control-plane/move-session", destination)
      assert.match(await refusal(refused), /lives on another server/)

      await ask("POST", "/experimental/workspace/warp", { id: null, sessionID: id })
      await ask("POST", messages, prompt("third"))
      assert.deepStrictEqual(said(await ask("GET", messages)), ["first", "一", "second", "二", "third", "三"])
      assert.strictEqual((await askThere<ReadonlyArray<StoredMessage>>("GET", messages)).length, 4)
    })
  })
)
