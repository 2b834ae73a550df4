// The bytes of files in a conversation, on the real server.

import { randomBytes } from "node:crypto"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import sharp from "sharp"
import type { StoredMessage } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import type { HistoryEvent } from "#common/records/workspace.ts"
import { startServer } from "#test/server.ts"

it.live("a scan is stored once for all copies of its conversation, and is deleted with the last of them", () =>
  Effect.gen(function* () {
    // Messages in this test are sent with noReply, so the address need not lead to a model.
    const server = yield* startServer({ model: "http://127.0.0.1:9" })
    // This is a second connection to a file that the server has open. The timeout lets a statement
    // wait up to ten seconds for a lock instead of failing at once.
    const database = new DatabaseSync(join(server.data, "kestrune.db"), { timeout: 10_000 })
    yield* Effect.addFinalizer(() => Effect.sync(() => database.close()))
    // 300,000 bytes become 400,000 base64 characters, well above the 100,000 at which the queries
    // below count a row as holding the bytes itself.
    const url = `data:image/png;base64,${randomBytes(300_000).toString("base64")}`
    /** The number of stored files, and of rows that contain their bytes themselves. */
    const count = () =>
      Object.values(
        database
          .prepare(
            `SELECT (SELECT count(*) FROM attachment), (SELECT count(*) FROM event WHERE length(data) > 100000),
               (SELECT count(*) FROM part WHERE length(data) > 100000)`
          )
          .get()!
      )

    yield* Effect.promise(async () => {
      const filesIn = async (session: Session) =>
        (await server.messages(session)).flatMap(({ parts }) =>
          parts.flatMap((part) => ("url" in part ? part.url : []))
        )
      const send = async () => {
        const session = await server.session()
        const parts = [{ type: "file", mime: "application/octet-stream", filename: "扫描.bin", url }]
        await server.request<StoredMessage>("POST", `/session/${session.id}/message`, { noReply: true, parts })
        return session
      }
      const session = await send()
      const old = await send()
      // Two conversations were sent the same bytes: one stored file, and no event or part with the
      // bytes inside.
      assert.deepStrictEqual(count(), [1, 0, 0])

      // Earlier versions stored the bytes in the event and in the part.
      const { id: hash } = database.prepare("SELECT id FROM attachment").get()!
      // The stored form keeps the URL up to its comma and puts "#" and the file's id in place of
      // the bytes, as in "data:image/png;base64,#id".
      const reference = `${url.slice(0, url.indexOf(",") + 1)}#${String(hash)}`
      for (const [table, owner] of [
        ["event", "aggregate_id"],
        ["part", "session_id"]
      ]) {
        // Table and column names cannot be bound as parameters, so they come from the fixed list
        // above; the values are bound. Only the rows of the old conversation are changed, and the
        // other one keeps its references.
        database
          .prepare(`UPDATE ${table} SET data = replace(data, ?, ?) WHERE ${owner} = ?`)
          .run(reference, url, old.id)
      }
      // With its uses gone, the old conversation no longer counts as a user of the stored file.
      // One event and one part now hold the bytes themselves, hence 1, 1, 1.
      database.prepare("DELETE FROM attachment_use WHERE aggregate_id = ?").run(old.id)
      assert.deepStrictEqual(count(), [1, 1, 1])
      await server.crash()

      const forks: Session[] = []
      for (const source of [session, old]) {
        // Both forms, the reference and the bytes in the row, have to read back as the same full
        // URL.
        assert.deepStrictEqual(await filesIn(source), [url])
        const fork = await server.request<Session>("POST", `/session/${source.id}/fork`, {})
        forks.push(fork)
        // Earlier versions write the same events, but know nothing of attachments.
        database.prepare("DELETE FROM attachment_use WHERE aggregate_id = ?").run(fork.id)
        // Writes each event of the fork over itself: the content stays the same, but the rows are
        // inserted anew after their uses were removed.
        database.prepare("REPLACE INTO event SELECT * FROM event WHERE aggregate_id = ?").run(fork.id)
        // Other servers get the whole file, and may send it back.
        const events = (await server.request<readonly HistoryEvent[]>("POST", "/sync/history", {}))
          .filter(({ aggregate_id }) => aggregate_id === source.id)
          .map(({ aggregate_id: aggregateID, ...event }) => ({ ...event, aggregateID }))
        // A reference would mean nothing to a server without the stored file, so the history has
        // to carry the bytes.
        assert.include(JSON.stringify(events), url)
        await server.request("POST", "/sync/replay", { directory: "", events })
      }
      // Two forks and two replays later the numbers are unchanged. The fork of the old
      // conversation did not copy its bytes into new rows, and the replayed events did not either.
      assert.deepStrictEqual(count(), [1, 1, 1])
      // The originals go first, so from here on the forks alone must keep the file. The second
      // fork is read after the first has been deleted, when it is the last user.
      for (const { id } of [session, old]) await server.request("DELETE", `/session/${id}`)
      for (const fork of forks) {
        assert.deepStrictEqual(await filesIn(fork), [url])
        await server.request("DELETE", `/session/${fork.id}`)
      }
      assert.deepStrictEqual(count(), [0, 0, 0])
    })
  })
)

it.live("a brief list of messages has large pictures, but of other large files only the names", () =>
  Effect.gen(function* () {
    const server = yield* startServer({ model: "http://127.0.0.1:9" })
    // 400 × 250 pixels with 3 channels take exactly the 300,000 random bytes. Noise hardly
    // compresses, so the PNG stays large.
    const noise = sharp(randomBytes(300_000), { raw: { width: 400, height: 250, channels: 3 } })
    const bytes = (yield* Effect.promise(() => noise.png().toBuffer())).toString("base64")
    // Both parts have the same bytes and differ only in their type, so any difference in the brief
    // list is due to the type.
    const parts = ["image/png", "application/octet-stream"].map((mime) => ({
      type: "file",
      mime,
      url: `data:${mime};base64,${bytes}`
    }))
    yield* Effect.promise(async () => {
      const { id } = await server.session()
      await server.request("POST", `/session/${id}/message`, { noReply: true, parts })
      const urlsOf = ({ parts }: StoredMessage) => parts.flatMap((part) => (part.type === "file" ? part.url : []))
      const page = (
        await server.request<readonly StoredMessage[]>("GET", `/session/${id}/message?limit=9&brief=true`)
      )[0]!
      assert.deepStrictEqual(urlsOf(page), [parts[0]!.url, ""])
      const message = `/session/${id}/message/${page.info.id}`
      // A single message follows the same rule as the list: brief empties the URL of the second
      // part, and without brief both come back whole.
      assert.deepStrictEqual(urlsOf(await server.request("GET", `${message}?brief=true`)), [parts[0]!.url, ""])
      assert.deepStrictEqual(
        urlsOf(await server.request("GET", message)),
        parts.map(({ url }) => url)
      )
    })
  })
)
