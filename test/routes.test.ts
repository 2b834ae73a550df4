import { existsSync, renameSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { StoredMessage } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { GlobalSession, Session } from "#common/records/session.ts"
import { startServer, textOf } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { until } from "#test/with-session.ts"

const failureOf = (request: Promise<unknown>) => request.then(() => "none", String)

it.live("single parts can be changed and deleted, but only those that the path names", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    model.say("苍鹭", "好的")
    yield* Effect.promise(async () => {
      const session = await server.session()
      await server.prompt(session, "说一种鸟")
      const [question, answer] = (await server.messages(session)).map(({ parts }) => {
        const part = parts.find(({ type }) => type === "text")!
        return { part, path: `/session/${session.id}/message/${part.messageID}/part/${part.id}` }
      })
      const changed = { ...answer!.part, text: "白鹭" }
      assert.include(await failureOf(server.request("PATCH", question!.path, changed)), ": 400")
      assert.deepStrictEqual(await server.request("PATCH", answer!.path, changed), changed)
      assert.isTrue(await server.request("DELETE", question!.path))
      assert.include(await failureOf(server.request("DELETE", question!.path)), ": 404")
      assert.include(await failureOf(server.request("PATCH", question!.path, question!.part)), ": 404")
      assert.deepStrictEqual((await server.messages(session)).map(textOf), ["", "白鹭"])
    })
  })
)

it.live("paging lists the sessions of all folders, including those changed in the same millisecond", () =>
  Effect.gen(function* () {
    const server = yield* startServer({ model: (yield* startModel).url })
    yield* Effect.promise(async () => {
      const elsewhere = server.address("/session")
      elsewhere.searchParams.set("directory", dirname(server.project))
      await fetch(elsewhere, { method: "POST" })
      for (const title of ["1", "2", "3", "4"]) await server.session({ title })
      const archived = await server.session({ title: "archived" })
      await server.request("PATCH", `/session/${archived.id}`, { time: { archived: 1 } })
      using database = new DatabaseSync(join(server.data, "kestrune.db"), { timeout: 5000 })
      database.exec("UPDATE session SET time_updated = 9 WHERE title IN ('2', '3', '4')")
      database.exec("UPDATE session SET time_updated = 5 WHERE title = '1'")

      const page = async (query: string) => {
        const answer = await fetch(server.address(`/experimental/session?${query}`))
        const sessions = (await answer.json()) as readonly GlobalSession[]
        for (const { project, projectID } of sessions) assert.strictEqual(project?.id, projectID)
        return [sessions.map(({ title }) => title[0]).toSorted(), answer.headers.get("x-next-cursor")]
      }
      assert.deepStrictEqual(await page("limit=2"), [["2", "3", "4", "N"], "9"])
      assert.deepStrictEqual(await page("limit=2&cursor=9"), [["1"], null])
      assert.deepStrictEqual(await page("archived=true"), [["1", "2", "3", "4", "N", "a"], null])
    })
  })
)

it.live("the sessions of a folder can be read page by page", () =>
  Effect.gen(function* () {
    const server = yield* startServer({ model: (yield* startModel).url })
    yield* Effect.promise(async () => {
      await Promise.all(["1", "2", "3", "4", "5"].map((title) => server.session({ title })))
      using database = new DatabaseSync(join(server.data, "kestrune.db"), { timeout: 5000 })
      database.exec("UPDATE session SET time_updated = 9 WHERE title <> '5'")

      const titles: string[] = []
      let page: string | undefined = server.address("/session?limit=2").href
      while (page !== undefined) {
        const answer: Response = await fetch(page)
        const sessions = (await answer.json()) as readonly Session[]
        titles.push(...sessions.map(({ title }) => title))
        page = /^<(.*)>; rel="next"$/.exec(answer.headers.get("link") ?? "")?.[1]
        assert.lengthOf(sessions, page === undefined ? 1 : 2)
      }
      assert.strictEqual(titles[0], "5")
      assert.deepStrictEqual(titles.toSorted(), ["1", "2", "3", "4", "5"])
    })
  })
)

it.live("what waits for the user can be found and answered without the name of its folder", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, config: { permission: { "*": "allow", bash: "ask" } } })
    const options = [{ label: "苍鹭", description: "" }]
    const questions = [{ question: "哪一种？", header: "鸟", options }]
    model.say(
      [
        { call: "bash", with: { command: "make" } },
        { call: "question", with: { questions } }
      ],
      "好了"
    )
    yield* Effect.promise(async () => {
      const { origin } = server.address("/")
      const post = async <A>(path: string, body: unknown): Promise<A> => {
        const headers = { "content-type": "application/json" }
        return (await fetch(origin + path, { method: "POST", headers, body: JSON.stringify(body) })).json() as A
      }
      const waiting = async (path: string) => {
        let found: readonly { readonly id: string }[] = []
        await until(async () => (found = (await (await fetch(origin + path)).json()) as typeof found).length > 0)
        return found[0]!.id
      }
      const elsewhere = encodeURIComponent(dirname(server.project))
      const { id } = await post<Session>(`/session?directory=${elsewhere}`, {})
      const turn = post<StoredMessage>(`/session/${id}/message`, { parts: [{ type: "text", text: "编译" }] })
      assert.isTrue(await post(`/permission/${await waiting("/permission")}/reply`, { reply: "once" }))
      assert.isTrue(await post(`/question/${await waiting("/question")}/reply`, { answers: [["苍鹭"]] }))
      assert.strictEqual(textOf(await turn), "好了")
    })
  })
)

it.live("a server that was started for a workspace works in it, whichever workspace a request names", () =>
  Effect.gen(function* () {
    const environment = { KESTRUNE_WORKSPACE_ID: "wrk_own" }
    const server = yield* startServer({ model: (yield* startModel).url, environment })
    yield* Effect.promise(async () => {
      const events = server.events()
      await events.next()
      const session = await server.request<Session>("POST", "/session?workspace=wrk_other")
      assert.strictEqual(session.workspaceID, "wrk_own")
      for await (const { type } of events) if (type === "session.created") break
      assert.deepStrictEqual(await server.request("GET", "/session"), [session])
    })
  })
)

it.live("a conversation stays available when its folder is moved away, and the folder is not created again", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, config: { permission: { "*": "allow", bash: "ask" } } })
    model.say({ call: "bash", with: { command: "ls" } })
    yield* Effect.promise(async () => {
      const session = await server.session()
      const path = `/session/${session.id}`
      const events = server.events()
      await events.next()
      const turn = server.prompt(session, "go")
      for await (const { type } of events) if (type === "permission.asked") break
      renameSync(server.project, `${server.project}-旧`)
      // The server caches for a second that the folder exists.
      await sleep(1100)

      const [ask] = await server.request<readonly PermissionRequest[]>("GET", "/permission")
      const reply = await fetch(new URL(`${path}/permissions/${ask!.id}`, server.address("/")), {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ response: "reject" })
      })
      assert.strictEqual(reply.status, 200)
      await turn
      assert.include(await failureOf(server.prompt(session, "and now?")), "No such folder")

      await server.crash()
      assert.lengthOf(await server.messages(session), 2)
      assert.propertyVal(await server.request<Session>("PATCH", path, { title: "旧" }), "title", "旧")
      assert.isTrue(await server.request("DELETE", path))
      assert.isFalse(existsSync(server.project))

      writeFileSync(join(`${server.project}-旧`, "kestrune.json"), '{"username": "安"}')
      renameSync(`${server.project}-旧`, server.project)
      assert.propertyVal(await server.request("GET", "/config"), "username", "安")
    })
  })
)
