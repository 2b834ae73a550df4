/*
 * Runs GitLab models end to end against a local server that plays the GitLab instance over HTTP
 * and WebSocket. A test starts the app's server with a configuration that points at this instance,
 * queues actions or statuses, sends a prompt, and then checks the answer and what the instance
 * heard. The instance object is shared and mutable, so the queue must be filled and the status set
 * before the prompt. The last test calls the loader directly, with its own `fetch` and a real Git
 * repository.
 */
import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdtempSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, assert, it, vi } from "@effect/vitest"
import { Effect } from "effect"
import { WebSocketServer } from "ws"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import { gitlab } from "#server/provider/loader/gitlab.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

afterEach(() => vi.unstubAllGlobals())

/** A GitLab instance whose workflow sends the next of `actions` for each message that it receives. */
const startInstance = Effect.acquireRelease(
  Effect.promise(async () => {
    // The handlers below read these fields anew for each request, so a test can change `status` or
    // push `actions` after the server is up.
    const instance = { url: "", status: 200, actions: [] as object[], heard: [] as any[] }
    // Every path gets the same answer, which holds the fields of all the endpoints at once. The
    // URL is read inside the handler because the port is unknown until the server listens.
    const http = createServer((_, response) => {
      const access = { gitlab_rails: { base_url: instance.url, token: "t" }, duo_workflow_service: { token: "t" } }
      response.writeHead(instance.status, { "content-type": "application/json" })
      response.end(JSON.stringify({ id: 1, token: "pass", headers: {}, ...access }))
    })
    const sockets = new WebSocketServer({ server: http }).on("connection", (socket) =>
      socket.on("message", (text) => {
        const message = JSON.parse(String(text))
        // Other messages take nothing from the queue. Otherwise, the order of the actions would
        // depend on traffic that the tests don't control.
        if (!message.startRequest && !message.actionResponse) return
        instance.heard.push(message)
        socket.send(JSON.stringify(instance.actions.shift()))
      })
    )
    // Port 0 lets the system choose a free port. Before the "listening" event, `address()` would
    // return null.
    await once(http.listen(0, "127.0.0.1"), "listening")
    instance.url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
    return { instance, http, sockets }
  }),
  ({ http, sockets }) =>
    Effect.sync(() => {
      // `closeAllConnections` leaves out sockets that were upgraded to WebSocket, so these are
      // ended first.
      for (const socket of sockets.clients) socket.terminate()
      http.close().closeAllConnections()
    })
).pipe(Effect.map(({ instance }) => instance))

const start = Effect.gen(function* () {
  const instance = yield* startInstance
  const model = yield* startModel
  // The prefix "duo-workflow-" makes the loader's `getModel` take the workflow branch, and
  // `workflowRef` ends up as the model's `selectedModelRef`.
  const entry = {
    npm: "gitlab-ai-provider",
    options: { instanceUrl: instance.url },
    models: { "duo-workflow-x": { options: { workflowRef: "x" } } }
  }
  const config: ConfigInfo = {
    model: "gitlab/duo-workflow-x",
    provider: { gitlab: entry },
    permission: { "*": "allow", edit: "deny" }
  }
  const files = { "白鹭.md": "它们吃鱼。" }
  const server = yield* startServer({ model: model.url, config, files, environment: { GITLAB_TOKEN: "tok" } })
  return { instance, server, session: yield* Effect.promise(() => server.session({ title: "白鹭" })) }
})

/**
 * The arguments are a JSON string inside the JSON message. The tool's name also serves as the
 * request's id.
 */
const run = (name: string, input: object) => ({ requestID: name, runMCPTool: { name, args: JSON.stringify(input) } })
const finished = { newCheckpoint: { status: "FINISHED", content: "吃鱼。" } }
const wanted = { message_type: "request", tool_info: { name: "read", args: { title: "白鹭" } } }
const approval = {
  newCheckpoint: {
    status: "TOOL_CALL_APPROVAL_REQUIRED",
    checkpoint: JSON.stringify({ channel_values: { ui_chat_log: [wanted] } })
  }
}

it.live("runs the tools of a workflow, asks for approval once, and writes no file if editing is denied", () =>
  Effect.flatMap(start, ({ instance, server, session }) =>
    Effect.promise(async () => {
      // The file that the package would write by itself.
      const stray = join(process.cwd(), "written-by-a-workflow.txt")
      const write = run("write", { filePath: stray, content: "x" })
      // Each message from the client releases one action: the start releases the first approval,
      // the continued workflow `read`, and the three tool results release `fly`, `write` and the
      // second approval. One more message then brings `finished`.
      instance.actions.push(approval, run("read", { filePath: "白鹭.md" }), run("fly", {}), write, approval, finished)
      // Not awaited yet, because the turn can't end before the permission request below is
      // answered.
      const turn = server.prompt(session, "它们吃什么？")

      const ask = await vi.waitUntil(
        async () => (await server.request<readonly PermissionRequest[]>("GET", "/permission"))[0],
        { timeout: 20_000 }
      )
      assert.deepInclude(ask, { permission: "workflow_tool_approval", patterns: ["read: 白鹭"] })
      // Only this one reply is sent. If the second approval led to another request, the turn would
      // wait for an answer that never comes.
      await server.request("POST", `/permission/${ask.id}/reply`, { reply: "once" })

      const answer = await turn
      assert.strictEqual(textOf(answer), "吃鱼。")
      // Start requests have no `actionResponse` and drop out, which leaves the tool results in the
      // order of the actions.
      const [read, fly, written] = instance.heard.flatMap(
        ({ actionResponse }) => actionResponse?.plainTextResponse ?? []
      )
      assert.include(read.response, "它们吃鱼。")
      // The error for `fly` passes through unchanged. For `write`, the loader replaces "Unknown
      // tool:", on which the package would write the file itself.
      assert.deepStrictEqual([fly.error, written.error], ["Unknown tool: fly", 'The tool "write" is not available'])
      assert.isFalse(existsSync(stray))
      const states = answer.parts.flatMap((part) => (part.type === "tool" ? [part.state.status] : []))
      assert.deepStrictEqual(states, ["completed", "error", "error"])
    })
  )
)

it.live("reports that the token is refused, and doesn't search for another one", () =>
  Effect.flatMap(start, ({ instance, server, session }) =>
    Effect.promise(async () => {
      // Applies to requests under the instance's `/api/`, where the loader's `fetch` turns a 401
      // into an error of its own.
      instance.status = 401
      const { info } = await server.prompt(session, "在吗")
      assert.include((info as any).error.data.message, "GitLab refuses the token")
    })
  )
)

it.live("chats through the gateway, and requests a new access token when it refuses the first", () =>
  Effect.gen(function* () {
    const instance = yield* startInstance
    const model = yield* startModel
    const options = { instanceUrl: instance.url, aiGatewayUrl: model.url, apiKey: "tok" }
    const provider = { gitlab: { npm: "gitlab-ai-provider", options, models: { "duo-chat-sonnet-4-5": {} } } }
    const server = yield* startServer({ model: model.url, config: { model: "gitlab/duo-chat-sonnet-4-5", provider } })
    const session = yield* Effect.promise(() => server.session({ title: "白鹭" }))
    // The first prompt uses up the first 401 and then gets "在" with a new access token. The second
    // prompt meets two refusals in a row, so its error is final.
    model.say({ status: 401 }, "在", { status: 401 }, { status: 401 })
    assert.strictEqual(textOf(yield* Effect.promise(() => server.prompt(session, "在吗"))), "在")
    const { info } = yield* Effect.promise(() => server.prompt(session, "还在吗"))
    assert.deepInclude((info as any).error.data, { statusCode: 401, isRetryable: false })
  })
)

it("discovers the workflow models of the folder's GitLab project", async () => {
  const directory = mkdtempSync(join(tmpdir(), "论文-"))
  execFileSync("git", ["init", "-q"], { cwd: directory })
  execFileSync("git", ["remote", "add", "origin", "https://lab.test/ann/paper.git"], { cwd: directory })
  // A request without the header would add null, so the check at the end also notices missing
  // tokens.
  const tokens = new Set<string | null>()
  const fetch: typeof globalThis.fetch = async (_, init) => {
    tokens.add(new Headers(init?.headers).get("private-token"))
    const aiChatAvailableModels = { selectableModels: [{ name: "Heron", ref: "heron_1" }] }
    return Response.json({ id: 7, path_with_namespace: "ann/paper", data: { aiChatAvailableModels } })
  }
  // The package reads the models' limits from a public list.
  vi.stubGlobal("fetch", async () => new Response("", { status: 404 }))

  const options = { instanceUrl: "https://lab.test", fetch }
  // The environment is empty, so the token can only come from the credential. Its type "api"
  // selects the PRIVATE-TOKEN header, and `discoverModels` exists only because the credential
  // holds a token.
  const found = gitlab({ options, source: "api", credential: { type: "api", key: "tok" }, environment: {}, directory })
  const [model] = await found.discoverModels!()
  assert.deepInclude(model, { name: "Agent Platform (Heron)", options: { workflowRef: "heron_1" }, variants: {} })
  assert.deepStrictEqual([...tokens], ["tok"])
})
