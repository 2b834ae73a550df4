import { execFileSync } from "node:child_process"
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Project } from "#server/project/project.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), "项目 ")))
const git = (folder: string, ...args: ReadonlyArray<string>) =>
  execFileSync("git", ["-c", "user.name=t", "-c", "user.email=t@t.test", ...args], { cwd: folder })

const newRepository = (remote?: string) => {
  const folder = newFolder()
  git(folder, "init", "-q")
  git(folder, "commit", "-q", "--allow-empty", "-m", folder)
  if (remote !== undefined) git(folder, "remote", "add", "origin", remote)
  return folder
}

const open = (folder: string) => Project.use(({ fromDirectory }) => fromDirectory(folder))

const addSession = (id: string, projectID: string, directory: string) =>
  Database.use(
    ({ db }) => db`INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
      VALUES (${id}, ${projectID}, '', ${directory}, '', '', 1, 1)`
  )
const projectOf = (id: string) =>
  Effect.map(
    Database.use(({ db }) => db<{ project_id: string }>`SELECT project_id FROM session WHERE id = ${id}`),
    ([row]) => row?.project_id
  )

const provided = Effect.provide(LayerNode.compile(LayerNode.group([Database.node, Project.node])))

it.live("puts folders outside of a repository into the global project, also where git is missing", () =>
  Effect.gen(function* () {
    const folder = newFolder()
    const { project, sandbox } = yield* open(folder)
    assert.deepInclude(project, { id: "global", worktree: "/", sandboxes: [] })
    assert.notProperty(project, "vcs")
    assert.strictEqual(sandbox, "/")

    const repository = newRepository()
    const path = process.env["PATH"]!
    process.env["PATH"] = "/nowhere"
    const withoutGit = yield* Effect.ensuring(
      open(repository),
      Effect.sync(() => (process.env["PATH"] = path))
    )
    assert.strictEqual(withoutGit.project.id, "global")
  }).pipe(provided)
)

it.live("keeps both of two clones that are opened at once, and drops one that is deleted", () =>
  Effect.gen(function* () {
    const { db } = yield* Database
    const first = newRepository("https://example.org/ann/paper.git")
    const gone = newRepository("git@example.org:ann/paper")
    const kept = newRepository("ssh://git@example.org/ann/paper.git")
    const { project } = yield* open(first)
    yield* db`UPDATE project SET name = '论文' WHERE id = ${project.id}`

    yield* Effect.forEach([gone, kept, first], open, { concurrency: "unbounded" })
    const again = (yield* open(first)).project
    assert.deepInclude(again, { id: project.id, name: "论文", worktree: first, vcs: "git" })
    assert.sameMembers([...again.sandboxes], [gone, kept])

    rmSync(gone, { recursive: true })
    mkdirSync(join(kept, "章节"))
    const inside = yield* open(join(kept, "章节"))
    assert.strictEqual(inside.sandbox, kept)
    assert.deepStrictEqual(inside.project.sandboxes, [kept])
  }).pipe(provided)
)

it.live("keeps every conversation with its folder when a repository gets another remote", () =>
  Effect.gen(function* () {
    const { db } = yield* Database
    const paper = newRepository()
    const first = (yield* open(paper)).project
    assert.strictEqual(readFileSync(join(paper, ".git", "kestrune"), "utf8"), first.id)
    yield* db`UPDATE project SET name = '论文' WHERE id = ${first.id}`
    const copy = join(newFolder(), "copy")
    cpSync(paper, copy, { recursive: true })
    yield* addSession("of paper", first.id, paper)
    yield* addSession("of copy", first.id, copy)

    git(paper, "remote", "add", "origin", "https://example.org/ann/other.git")
    const second = (yield* open(paper)).project
    assert.notStrictEqual(second.id, first.id)
    assert.strictEqual(second.name, "论文")
    assert.deepStrictEqual([yield* projectOf("of paper"), yield* projectOf("of copy")], [second.id, first.id])
    assert.strictEqual((yield* open(copy)).project.id, first.id)

    git(paper, "remote", "remove", "origin")
    assert.strictEqual((yield* open(paper)).project.id, second.id)
    rmSync(join(paper, ".git"), { recursive: true })
    yield* open(paper)
    assert.strictEqual(yield* projectOf("of paper"), "global")
  }).pipe(provided)
)

it.live("leaves a repository without a commit unmarked", () =>
  Effect.gen(function* () {
    const folder = newFolder()
    git(folder, "init", "-q")
    const { project, sandbox } = yield* open(folder)
    assert.deepInclude(project, { id: "global", worktree: folder, vcs: "git" })
    assert.strictEqual(sandbox, folder)
    assert.isFalse(existsSync(join(folder, ".git", "kestrune")))
  }).pipe(provided)
)

it.live("moves the whole project when its only working tree gets a remote", () =>
  Effect.gen(function* () {
    const { db } = yield* Database
    const paper = newRepository()
    const first = (yield* open(paper)).project
    yield* addSession("moved", first.id, paper)
    yield* db`INSERT INTO workspace (id, type, project_id) VALUES ('w', 'worktree', ${first.id})`

    git(paper, "remote", "add", "origin", "https://example.org/ann/moved.git")
    const { id } = (yield* open(paper)).project
    assert.strictEqual(yield* projectOf("moved"), id)
    assert.deepStrictEqual(yield* db`SELECT project_id FROM workspace WHERE id = 'w'`, [{ project_id: id }])
    assert.deepStrictEqual(yield* db`SELECT id FROM project WHERE id = ${first.id}`, [])
    assert.deepStrictEqual(yield* db`SELECT project_id FROM project_directory WHERE directory = ${paper}`, [
      { project_id: id }
    ])
  }).pipe(provided)
)
