// Conversations in workspaces: on another computer, or in another checkout.

import { readFileSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { WebSocket } from "ws"
import type { StoredMessage } from "#common/records/message.ts"
import type { Pty } from "#common/records/pty.ts"
import type { Session } from "#common/records/session.ts"
import type { ConnectionStatus, Workspace } from "#common/records/workspace.ts"
import { sh, stateOf } from "#test/repository.ts"
import { addPeer, login, textsOfSession, twoServers, workspaceID } from "#test/two-servers.ts"
import { failureOf } from "#test/with-session.ts"

const writes = (file: string) => ({ call: "write", with: { filePath: file, content: "新稿\n" } })
/**
 * These bytes aren't valid UTF-8. A copy that passed through a string on the way would come out
 * changed, so comparing them shows whether files travel as bytes.
 */
const gbk = Buffer.from([0xc2, 0xdb, 0xce, 0xc4, 0x0a])

it.live("a conversation moves to another computer, works there, and comes back with its changes", () =>
  Effect.gen(function* () {
    const { model, here, there, remote, ask, askThere, follow, move, prompt } = yield* twoServers
    yield* Effect.promise(async () => {
      // The script is used up in order: "一" answers the first prompt, the write call and "二"
      // together answer the second, and "三" is left for the prompt after the return.
      model.say("一", writes("第二章.tex"), "二", "三")
      assert.deepInclude(await follow(), { id: workspaceID, type: "peer", branch: null, extra: null })
      assert.deepStrictEqual(await ask<readonly ConnectionStatus[]>("GET", "/experimental/workspace/status"), [
        { workspaceID, status: "connected" }
      ])

      const { id } = await ask<Session>("POST", "/session", {})
      await prompt(id, "first")
      await move(id, workspaceID)
      await prompt(id, "second")
      // The empty text belongs to the reply that holds only the write call. Both servers must list
      // the same five messages, although the second turn ran on the other computer.
      assert.deepStrictEqual(await textsOfSession(askThere, id), ["first", "一", "second", "", "二"])
      assert.deepStrictEqual(await textsOfSession(ask, id), ["first", "一", "second", "", "二"])
      assert.strictEqual(readFileSync(join(there, "第二章.tex"), "utf8"), "新稿\n")
      assert.notProperty(stateOf(here), "/第二章.tex")
      const fork = await ask<Session>("POST", `/session/${id}/fork`, {})
      assert.deepStrictEqual(await textsOfSession(ask, fork.id), ["first", "一", "second", "", "二"])
      const destination = { sessionID: id, destination: { directory: here } }
      const refused = ask("POST", "/experimental/control-plane/move-session", destination)
      assert.match(await failureOf(refused), /lives on another server/)

      // Changes made without a tool call have to travel too, including a name with a space and
      // content that isn't UTF-8.
      writeFileSync(join(there, "论文.tex"), "改过\n")
      writeFileSync(join(there, "旧 稿.txt"), gbk)
      await move(id, null, { copyChanges: true })
      assert.deepStrictEqual(withoutSettings(here), withoutSettings(there))
      await prompt(id, "third")
      assert.deepStrictEqual((await textsOfSession(ask, id)).slice(-2), ["third", "三"])
      // Five is the count from before the return, so the third prompt and its reply reached this
      // server only.
      assert.strictEqual((await askThere<readonly StoredMessage[]>("GET", `/session/${id}/message`)).length, 5)
      assert.strictEqual(remote.process().exitCode, null)
    })
  })
)

const withoutSettings = (folder: string) =>
  Object.fromEntries(Object.entries(stateOf(folder)).filter(([name]) => !name.startsWith("/.kestrune")))

it.live("a request that is forwarded to another computer doesn't carry this one's password", () =>
  Effect.gen(function* () {
    const { local, remote, line, passwords, ask, askThere, follow } = yield* twoServers
    yield* Effect.promise(async () => {
      await follow()
      const { id } = await ask<Session>("POST", `/session?workspace=${workspaceID}`, { title: "远方" })
      const address = local.address(`/session/${id}/todo`)
      // The password goes into the address here instead of a header, so it has to be kept out of
      // both before the request is passed on.
      address.searchParams.set("auth_token", btoa(`kestrune:${passwords.local}`))
      assert.strictEqual((await fetch(address)).status, 200)
      // The set keeps one entry for each distinct header, so a single request with this computer's
      // password, or with none, would add a second entry and fail the comparison.
      const seen = new Set(line.requests.map(({ authorization }) => authorization))
      assert.deepStrictEqual([...seen], [login(passwords.remote).authorization])
      assert.isEmpty(line.requests.filter(({ url }) => url.includes("auth_token")))

      // The same holds for the routes of the second runtime.
      await ask("POST", `/api/session/${id}/rename`, { title: "近处" })
      assert.strictEqual((await askThere<Session>("GET", `/session/${id}`)).title, "近处")
      assert.strictEqual((await ask<Session>("GET", `/session/${id}`)).title, "近处")

      // A session that was deleted there while the connection was broken can be deleted here too.
      const { id: gone } = await ask<Session>("POST", `/session?workspace=${workspaceID}`, {})
      line.cut()
      await askThere("DELETE", `/session/${gone}`)
      line.mend()
      await ask("GET", `/session/${gone}`)
      // A success gives false and ends the loop. A refusal gives its text, which is truthy, so the
      // deletion is tried again 100 ms later, until it is accepted.
      while (await ask("DELETE", `/session/${gone}`).then(() => false, String)) await setTimeout(100)
      assert.match(await failureOf(ask("GET", `/session/${gone}`)), /404/)

      remote.process().kill("SIGKILL")
      const failure = await ask("GET", `/session/${id}/todo`).catch(({ message }) => message)
      assert.include(failure, `503 broken sync connection for workspace: ${workspaceID}`)
      // The copy of the conversation can still be read.
      assert.deepStrictEqual(await textsOfSession(ask, id), [])
    })
  })
)

it.live("a terminal on another computer opens with a ticket from that computer's server", () =>
  Effect.gen(function* () {
    const { local, there, passwords, ask, follow } = yield* twoServers
    yield* Effect.promise(async () => {
      await follow()
      const { id, cwd } = await ask<Pty>("POST", `/pty?workspace=${workspaceID}`, { command: "/bin/sh" })
      assert.strictEqual(cwd, there)
      const path = `/pty/${id}/connect-token?workspace=${workspaceID}`
      const headers = { ...login(passwords.local), "x-kestrune-ticket": "1" }
      const { ticket } = (await (await fetch(local.address(path), { method: "POST", headers })).json()) as {
        ticket: string
      }

      // Resolves to the code with which the socket closes. A ticket that works brings a first
      // message, upon which this side closes with 1000. A refused one ends with 1011 instead.
      const knock = (ticket: string) => {
        const url = local.address(`/pty/${id}/connect?workspace=${workspaceID}&ticket=${ticket}`)
        const socket = new WebSocket(url.href.replace("http", "ws"))
        socket.once("message", () => socket.close(1000))
        return new Promise<number>((resolve) => socket.once("close", resolve))
      }
      assert.strictEqual(await knock("made-up"), 1011)
      assert.strictEqual(await knock(ticket), 1000)
    })
  })
)

it.live("a conversation moves to another checkout and back, and brings its changes along byte for byte", () =>
  Effect.gen(function* () {
    const { model, here, ask, move, prompt } = yield* twoServers
    yield* Effect.promise(async () => {
      const { id: place, directory } = await ask<Workspace>("POST", "/experimental/workspace", { type: "worktree" })
      assert.strictEqual(readFileSync(join(directory!, "论文.tex"), "utf8"), "原文\n")
      const { id } = await ask<Session>("POST", "/session", {})
      await move(id, place)
      model.say(writes("第二章.tex"), "好")
      await prompt(id, "write")
      writeFileSync(join(directory!, "旧 稿.txt"), gbk)
      writeFileSync(join(directory!, "论文.tex"), "改过\n")
      assert.notProperty(stateOf(here), "/第二章.tex")
      await move(id, null, { copyChanges: true })
      // Without an encoding, readFileSync returns buffers, so raw bytes are compared, also for the
      // file that isn't UTF-8.
      for (const name of ["第二章.tex", "旧 稿.txt", "论文.tex"]) {
        assert.deepStrictEqual(readFileSync(join(here, name)), readFileSync(join(directory!, name)))
      }

      // The second time, the project has most of these changes already, one of them in a commit.
      sh(here, "git add 第二章.tex; git commit -qm 第二章")
      await move(id, place)
      writeFileSync(join(directory!, "第三章.tex"), "新稿\n")
      await move(id, null, { copyChanges: true })
      assert.strictEqual(readFileSync(join(here, "第三章.tex"), "utf8"), "新稿\n")

      const worktrees = sh(here, "git worktree list --porcelain")
      // Git stores a loose object in a folder named after the first two digits of its hash, so sed
      // turns "abcd" into "ab/cd". With the object of 论文.tex deleted, a new checkout can't be
      // filled, and creating it must fail.
      sh(here, "rm -f .git/objects/$(git rev-parse HEAD:论文.tex | sed 's|^..|&/|')")
      const refused = await failureOf(ask("POST", "/experimental/workspace", { type: "worktree" }))
      assert.match(refused, /400.*WorkspaceCreateError.*论文/)
      // The list was taken before the failure and must be the same after it, so a failed creation
      // may leave no worktree registered.
      assert.strictEqual(sh(here, "git worktree list --porcelain"), worktrees)
    })
  })
)

it.live("a conversation stays in a checkout whose changes can't be read, until they can be", () =>
  Effect.gen(function* () {
    const { here, ask, move } = yield* twoServers
    yield* Effect.promise(async () => {
      const { id: place, directory } = await ask<Workspace>("POST", "/experimental/workspace", { type: "worktree" })
      const { id } = await ask<Session>("POST", "/session", {})
      await move(id, place)
      writeFileSync(join(directory!, "论文.tex"), "改过\n")
      // Each pair damages the checkout and then undoes that. The first renames the whole folder.
      // The second takes away only its .git, which links a worktree to its repository.
      for (const [damage, repair] of [
        ["mv 树 旧", "mv 旧 树"],
        ["mv 树/.git 链接", "mv 链接 树/.git"]
      ]) {
        // The commands run in the parent folder, with 树 replaced by the checkout's own name. For a
        // checkout named w, "mv 树/.git 链接" runs as "mv w/.git 链接".
        const run = (command: string) => sh(dirname(directory!), command.replaceAll("树", basename(directory!)))
        run(damage!)
        assert.match(
          await failureOf(move(id, null, { copyChanges: true })),
          /400.*(changes can't be read|No such folder)/
        )
        // A refused move must leave the session where it was, or its unread changes would be left
        // behind unnoticed.
        assert.strictEqual((await ask<Session>("GET", `/session/${id}`)).workspaceID, place)
        run(repair!)
      }
      await move(id, null, { copyChanges: true })
      assert.strictEqual(readFileSync(join(here, "论文.tex"), "utf8"), "改过\n")
    })
  })
)

it.live(
  "two servers that follow each other don't send events back and forth forever, and conversations move between them",
  () =>
    Effect.gen(function* () {
      const { model, there, local, passwords, ask, askThere, follow, move, prompt } = yield* twoServers
      // The other server gets this one as its peer, with this one's password. Once both follow, an
      // event could come back to where it started.
      addPeer(there, local.address("/").origin, passwords.local)
      yield* Effect.promise(async () => {
        await follow()
        await askThere("POST", "/experimental/workspace", { type: "peer" })
        const heard = listen(local.address("/global/event"), passwords.local)
        model.say("一", "二")
        const { id } = await ask<Session>("POST", "/session", {})
        await prompt(id, "first")
        await move(id, workspaceID)
        await prompt(id, "second")
        // Waits until a whole second passes without an event. With counts of 40, 55 and 55, the
        // third look ends the loop, and the -1 makes sure that it runs at least once. Events that
        // echo without end would reach 1000 and fail the test.
        for (let before = -1; before !== heard.count;) {
          before = heard.count
          await setTimeout(1000)
          assert.isBelow(heard.count, 1000)
        }
        assert.deepStrictEqual(await textsOfSession(ask, id), ["first", "一", "second", "二"])
        assert.deepStrictEqual(await textsOfSession(askThere, id), ["first", "一", "second", "二"])
        await heard.stop()
      })
    })
)

/** Counts the events of a server, except heartbeats. */
function listen(address: URL, password: string) {
  const controller = new AbortController()
  const heard = { count: 0, stop: () => controller.abort() }
  const read = async () => {
    const { body } = await fetch(address, { headers: login(password), signal: controller.signal })
    for await (const text of body!.pipeThrough(new TextDecoderStream())) {
      // A blank line ends each event, so the parts outnumber the events by one: "a\n\nb\n\n"
      // splits into three parts and counts as two events.
      if (!text.includes("server.heartbeat")) heard.count += text.split("\n\n").length - 1
    }
  }
  // Stopping aborts the request, which makes read reject. Nothing awaits it, so without this
  // handler the rejection would be unhandled and could fail the test run.
  read().catch(() => {})
  return heard
}
