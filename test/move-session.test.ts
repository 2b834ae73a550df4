// Moves conversations to another directory of their project, with the changes of their files.

import { mkdirSync, renameSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Session } from "#common/records/session.ts"
import { newFolder, newRepository, sh, stateOf } from "#test/repository.ts"
import { startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { callsIn } from "#test/with-session.ts"

function worktreeOf(repository: string) {
  const folder = join(newFolder(), "副本")
  sh(repository, `git worktree add -q '${folder}'`)
  return folder
}

it.live(
  "moving a session carries its changes to another working tree byte for byte, and leaves the first one clean",
  () =>
    Effect.gen(function* () {
      const project = newRepository("mkdir 章节; echo 一 | tee 章节/论文.tex a; echo '*.log' > .gitignore")
      const worktree = worktreeOf(project)
      const server = yield* startServer({ model: (yield* startModel).url, project })
      yield* Effect.promise(async () => {
        const { id: sessionID } = await server.session()
        const get = () => server.request<Session>("GET", `/session/${sessionID}`)
        const move = (directory: string, moveChanges?: boolean) =>
          server
            .request("POST", "/experimental/control-plane/move-session", {
              sessionID,
              destination: { directory },
              ...(moveChanges && { moveChanges })
            })
            .then(() => "moved", String)
        const place = async () => {
          const { directory, path } = await get()
          return [directory, path]
        }
        const clean = stateOf(project)

        // In GBK, with bytes that are not valid UTF-8. Git treats the file as text.
        sh(project, String.raw`printf '\xce\xc4\xd5\xc2\n' > 文献.txt; echo 二 >> 章节/论文.tex`)
        const changed = stateOf(project)
        assert.strictEqual(await move(worktree, true), "moved")
        assert.deepStrictEqual([stateOf(worktree), stateOf(project)], [changed, clean])
        assert.deepStrictEqual(await place(), [worktree, ""])

        // A move within one working tree carries no changes.
        assert.strictEqual(await move(join(worktree, "章节"), true), "moved")
        assert.deepStrictEqual([stateOf(worktree), await place()], [changed, [join(worktree, "章节"), "章节"]])
        assert.strictEqual(await move(worktree), "moved")

        // If the changes conflict, both places keep all their lines.
        sh(project, "echo 三 > 文献.txt")
        const own = stateOf(project)
        assert.match(await move(project, true), /400.*MoveSessionError.*may conflict with existing changes/)
        assert.deepStrictEqual([stateOf(worktree), stateOf(project), await place()], [changed, own, [worktree, ""]])

        assert.match(await move(newRepository()), /400.*belongs to another project/)
        assert.match(await move(join(project, "没有")), /400.*No such folder/)
        assert.deepStrictEqual(await place(), [worktree, ""])

        // A conversation whose folder was renamed can be moved to the new name.
        const away = `${worktree}-2`
        renameSync(worktree, away)
        mkdirSync(join(project, "新"))
        assert.strictEqual(await move(join(project, "新")), "moved")
        assert.deepStrictEqual(await place(), [join(project, "新"), "新"])
      })
    })
)

it.live("moving a session stops its unfinished answer, and the next one works in the new directory", () =>
  Effect.gen(function* () {
    const project = newRepository("echo 0 > 论文.tex")
    const worktree = worktreeOf(project)
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, project })
    model.say({ end: "silence" }, { call: "bash", with: { command: "pwd" } }, "好了")
    yield* Effect.promise(async () => {
      const session = await server.session()
      const turn = server.prompt(session, "在哪里？")
      await Effect.runPromise(model.request(0))
      const body = { sessionID: session.id, destination: { directory: worktree } }
      await server.request("POST", "/experimental/control-plane/move-session", body)
      assert.deepInclude((await turn).info, { role: "assistant" })
      await server.prompt(session, "现在呢？")
      const outputs = callsIn(await server.messages(session)).map(({ state }) => "output" in state && state.output)
      assert.deepStrictEqual(outputs, [`${worktree}\n`])
    })
  })
)

it.live("after a move, a revert says that it can't restore files in another directory", () =>
  Effect.gen(function* () {
    const project = newRepository("echo 0 > 论文.tex")
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, project })
    model.say({ call: "bash", with: { command: "echo 1 > 论文.tex" } }, "好了")
    yield* Effect.promise(async () => {
      const session = await server.session()
      const { info } = await server.prompt(session, "改一下")
      const body = { sessionID: session.id, destination: { directory: worktreeOf(project) }, moveChanges: true }
      await server.request("POST", "/experimental/control-plane/move-session", body)
      const messageID = info.role === "assistant" && info.parentID
      const { revert } = await server.request<Session>("POST", `/session/${session.id}/revert`, { messageID })
      assert.match(revert?.warning ?? "", /论文\.tex/)
    })
  })
)
