// The reference for the server's benchmarks: a minimal program that does the same work. It checks nothing, asks for no
// permission, and has two tools.

import { execFile } from "node:child_process"
import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { readFile } from "node:fs/promises"
import { Agent, createServer, request } from "node:http"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { promisify } from "node:util"

/**
 * The model's address comes from the JSON in this variable. If the variable is unset or isn't
 * JSON, the program throws here, before it listens.
 */
const { baseURL } = JSON.parse(process.env.KESTRUNE_CONFIG_CONTENT).provider.scripted.options
const folder = join(process.env.XDG_DATA_HOME, "bare")
mkdirSync(folder, { recursive: true })
const db = new DatabaseSync(join(folder, "bare.db"))
// The tables are created without IF NOT EXISTS, so the program needs a data folder in which it has
// not run before.
db.exec(`
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE session (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE message (id TEXT PRIMARY KEY, session TEXT NOT NULL, data TEXT NOT NULL);
  CREATE INDEX message_session ON message (session);`)
const saveSession = db.prepare("INSERT OR REPLACE INTO session VALUES (?, ?)")
const allSessions = db.prepare("SELECT data FROM session LIMIT 100")
const saveMessage = db.prepare("INSERT INTO message VALUES (?, ?, ?)")
/**
 * The ids are random, so the order comes from rowid, which grows with each insert into this table.
 */
const messagesOf = db.prepare("SELECT data FROM message WHERE session = ? ORDER BY rowid")

const clients = new Set()
function tell(type, properties) {
  // The event is serialized once and the same text goes to all clients. The blank line at its end
  // closes a server-sent event.
  const frame = `data: ${JSON.stringify({ type, properties })}\n\n`
  for (const client of clients) client.write(frame)
}

const agent = new Agent({ keepAlive: true })
const tools = [{ type: "function", function: { name: "read", parameters: { type: "object" } } }]

/** Asks the model and forwards the text to the clients. Returns the complete answer. */
const ask = (messages) =>
  new Promise((done, fail) => {
    const body = JSON.stringify({ model: "m1", stream: true, messages, tools })
    const headers = { "content-type": "application/json", "content-length": Buffer.byteLength(body) }
    const answer = { role: "assistant", content: "" }
    const call = request(`${baseURL}/chat/completions`, { method: "POST", agent, headers }, (response) => {
      // Holds the start of a frame whose end has not arrived. Of "data: A\n\ndata: B" the first
      // frame is handled now, and "data: B" waits here for the next chunk.
      let rest = ""
      response.setEncoding("utf8").on("data", (text) => {
        const frames = (rest + text).split("\n\n")
        rest = frames.pop()
        for (const frame of frames) {
          if (frame === "data: [DONE]") continue
          // Cuts off "data: ", which has six characters. A frame with an empty list of choices
          // gives no delta and is passed over.
          const delta = JSON.parse(frame.slice(6)).choices[0]?.delta
          if (delta?.content) {
            answer.content += delta.content
            tell("message.part.delta", { delta: delta.content })
          }
          for (const { index, id, function: part } of delta?.tool_calls ?? []) {
            // The list is created with the first call, so it stays undefined in a plain answer.
            // prompt ends its loop by this.
            answer.tool_calls ??= []
            // The first piece of a call brings its id and name. Later pieces with the same index
            // only extend the arguments, which are valid JSON only once the response has ended.
            answer.tool_calls[index] ??= { id, type: "function", function: { name: part.name, arguments: "" } }
            answer.tool_calls[index].function.arguments += part.arguments
          }
        }
      })
      response.on("end", () => done(answer))
    })
    call.on("error", fail).end(body)
  })

/**
 * Runs a whole turn: asks the model, runs the tools it calls and asks again, until an answer has
 * no calls. The request of the client is answered only after that.
 */
async function prompt(session, { parts }, cwd) {
  const add = (message) => saveMessage.run(randomUUID(), session, JSON.stringify(message))
  add({ role: "user", content: parts[0].text })
  for (;;) {
    const answer = await ask(messagesOf.all(session).map(({ data }) => JSON.parse(data)))
    // The answer must be stored before the results of its tools, since the next request sends the
    // messages in the order of their insertion.
    add(answer)
    if (answer.tool_calls === undefined) break
    for (const { id, function: call } of answer.tool_calls) {
      const { filePath, command } = JSON.parse(call.arguments)
      // The arguments decide which tool runs, not its name: with a command it is bash, otherwise a
      // file is read.
      const content = command
        ? (await promisify(execFile)("bash", ["-c", command], { cwd })).stdout
        : await readFile(filePath, "utf8")
      add({ role: "tool", tool_call_id: id, content })
    }
  }
  tell("session.idle", { sessionID: session })
  return {}
}

/** Has about the same size as a session of the server, so that both send the same number of bytes. */
const newSession = () => ({
  id: randomUUID().slice(0, 30),
  slug: "brave-heron",
  projectID: "global",
  directory: process.env.XDG_DATA_HOME,
  path: process.env.XDG_DATA_HOME,
  version: "0.1.0",
  cost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
  time: { created: Date.now(), updated: Date.now() }
})

const routes = {
  "GET /session": () => allSessions.all().map(({ data }) => JSON.parse(data)),
  "POST /session": (_, given) => {
    const session = { ...newSession(), ...given }
    saveSession.run(session.id, JSON.stringify(session))
    return session
  },
  "PATCH /session": (id, given) => {
    const session = { id, ...given }
    saveSession.run(id, JSON.stringify(session))
    tell("session.updated", session)
    return session
  },
  "POST /session/message": prompt
}

const server = createServer(async (incoming, response) => {
  // For "/session/abc/message?directory=x" this gives "session", "abc" and "message". The route is
  // then "POST /session/message", and the id goes to its handler separately.
  const [, room, id, what] = incoming.url.replace(/\?.*/, "").split("/")
  if (room === "event") {
    response.writeHead(200, { "content-type": "text/event-stream" }).write("data: {}\n\n")
    clients.add(response)
    // The response is never ended here. It stays among the clients until its connection closes.
    return response.on("close", () => clients.delete(response))
  }
  const query = new URLSearchParams(incoming.url.split("?")[1])
  let text = ""
  for await (const chunk of incoming.setEncoding("utf8")) text += chunk
  const route = routes[`${incoming.method} /${[room, what].filter(Boolean).join("/")}`]
  const answer = JSON.stringify(await route(id, text && JSON.parse(text), query.get("directory")))
  response
    .writeHead(200, { "content-type": "application/json", "content-length": Buffer.byteLength(answer) })
    .end(answer)
})
// With port 0 the system chooses a free port, so the printed address is the way to learn it.
server.listen(0, "127.0.0.1", () => console.log(`listening on http://127.0.0.1:${server.address().port}`))
