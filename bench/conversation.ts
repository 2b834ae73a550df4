// Reads conversations: long ones, and many of them.

import { connect } from "node:net"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { Effect } from "effect"
import { median, type Side } from "#bench/side.ts"
import type { Part } from "#common/records/message.ts"
import { messageToRow, partToRow } from "#server/history/message/row.ts"
import { answer, question, stored } from "#test/sample.ts"
import { startServer, type TestServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"

/** Starts a server with a conversation of this many messages. All but the last hundred are covered by a summary. */
export const withConversation = Effect.fnUntraced(function* (program: string, count: number) {
  const model = yield* startModel
  model.otherwise = () => "I see."
  const server = yield* startServer({ program, model: model.url })
  const session = yield* Effect.promise(() => server.session({ title: "苍鹭" }))
  writeConversation(join(server.data, "kestrune.db"), session.id, count)
  return { model, server, session }
})

/** Written directly to the database, since so many turns would take minutes. */
export function writeConversation(database: string, sessionID: string, count: number) {
  const db = new DatabaseSync(database, { timeout: 10_000 })
  const insert = (table: string, row: object) => {
    const columns = Object.keys(row)
    const text = `INSERT INTO ${table} (${columns.join()}, time_updated) VALUES (${columns.map(() => "?").join()}, 0)`
    db.prepare(text).run(...Object.values(row))
  }
  db.exec("BEGIN")
  for (const { info, parts } of conversation(sessionID, count)) {
    insert("message", messageToRow(info))
    for (const part of parts) insert("part", { ...partToRow(part as Part), time_created: 0 })
  }
  db.exec("COMMIT")
  db.close()
}

const conversation = (sessionID: string, count: number) =>
  Array.from({ length: count / 2 }, (_, index) => {
    const [asked, told] = [index * 2, index * 2 + 1].map((created) => messageID(sessionID, created))
    const place = { sessionID, created: index * 2 + 1 }
    const isSummary = index * 2 === count - 100
    return [
      stored(question(asked!, sessionID, index * 2), isSummary ? { type: "compaction", auto: false } : "苍鹭呢？"),
      stored(
        answer(told!, asked!, { ...place, finish: "stop", ...(isSummary && { summary: true }) }),
        "四只。".repeat(50)
      )
    ]
  }).flat()

export const messageID = (sessionID: string, index: number) =>
  `msg_${String(index).padStart(8, "0")}${sessionID.slice(-8)}`

/** Loads the first page of messages that a client needs to show a conversation. */
export const newestMessages = (program: string, count: number): Side =>
  Effect.map(withConversation(program, count), ({ server, session }) =>
    Effect.promise(async () => {
      const times: number[] = []
      for (let index = 0; index < 20; index++) {
        const start = performance.now()
        await server.request("GET", `/session/${session.id}/message?limit=50`)
        times.push(performance.now() - start)
      }
      return median(times)
    })
  )

/** The time from the prompt to the request at the model. */
export const promptAfter = (program: string, count: number): Side =>
  Effect.map(withConversation(program, count), ({ server, session, model }) =>
    Effect.promise(async () => {
      const start = performance.now()
      await server.prompt(session, "还有呢？")
      return model.requests.at(-1)!.at - start
    })
  )

const connections = 8
const seconds = 1

/** Answers per second to clients that repeat the request as soon as they have the answer. */
export const listSessions = (program: string): Side =>
  Effect.gen(function* () {
    const server = yield* startServer({ program, model: "http://127.0.0.1:9" })
    yield* Effect.promise(async () => {
      for (let index = 0; index < 50; index++) await server.session({ title: `苍鹭的观察 ${index}` })
    })
    return Effect.promise(async () => {
      const counts = await Promise.all(Array.from({ length: connections }, () => askAgain(server, "/session")))
      return counts.reduce((sum, count) => sum + count) / seconds
    })
  })

/** Returns the number of answers, which follows from the received bytes because all answers have the same length. */
const askAgain = (server: TestServer, path: string) =>
  new Promise<number>((done) => {
    const { hostname, port, pathname, search, host } = server.address(path)
    const request = `GET ${pathname}${search} HTTP/1.1\r\nhost: ${host}\r\n\r\n`
    const socket = connect(Number(port), hostname)
    let answerBytes = 0
    let read = 0
    socket.on("data", (bytes) => {
      if (answerBytes === 0) {
        const [head = "", length] = /^.*?content-length: (\d+).*?\r\n\r\n/is.exec(bytes.toString("latin1")) ?? []
        answerBytes = head.length + Number(length)
      }
      read += bytes.length
      if (read % answerBytes === 0) socket.write(request)
    })
    socket.write(request)
    setTimeout(() => {
      socket.destroy()
      done(read / answerBytes)
    }, seconds * 1000)
  })
