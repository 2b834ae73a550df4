/*
 * Runs the project service against git repositories in fresh folders and compares the records it
 * returns with the rows in the database. Most tests follow one path: build a repository with shell
 * commands, open it, change its remote or files, and open it again. Records move only during
 * `open`, so a changed repository has no effect on the rows before that. The last test covers the
 * icon search alone and needs just the file service.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { findIcon } from "#server/project/identity/icon.ts"
import { Project } from "#server/project/project.ts"
import { Database } from "#server/runtime/database/database.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { instanceIn } from "#test/instance.ts"
import { newFolder, newRepository, sh } from "#test/repository.ts"

/**
 * Nothing is fetched. A separate repository with the same `origin` is enough to share a project.
 */
const cloneOf = (remote: string) => newRepository(`git remote add origin ${remote}`)

const open = (folder: string) => Project.use(({ fromDirectory }) => fromDirectory(folder))

/**
 * Inserts the row directly, so that a test can pair any folder with any project. The other columns
 * get fillers that no assertion reads.
 */
const addSession = (id: string, projectID: string, directory: string) =>
  Database.use(
    ({ db }) => db`INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
      VALUES (${id}, ${projectID}, '', ${directory}, '', '', 1, 1)`
  )
/**
 * Gives undefined for a missing row, so a lost session fails the comparison instead of throwing.
 */
const projectOf = (id: string) =>
  Effect.map(
    Database.use(({ db }) => db<{ project_id: string }>`SELECT project_id FROM session WHERE id = ${id}`),
    ([row]) => row?.project_id
  )

const provided = Effect.provide(LayerNode.compile(LayerNode.group([Database.node, Project.node])))

it.live("folders outside of a repository belong to the global project, also without git", () =>
  Effect.gen(function* () {
    const folder = newFolder()
    const { project, sandbox } = yield* open(folder)
    assert.deepInclude(project, { id: "global", worktree: "/", sandboxes: [] })
    assert.notProperty(project, "vcs")
    assert.strictEqual(sandbox, "/")

    const repository = newRepository()
    const path = process.env["PATH"]!
    process.env["PATH"] = "/nowhere"
    // PATH belongs to the whole process, so it is restored even if opening fails. Otherwise, later
    // tests could not run git either.
    const withoutGit = yield* Effect.ensuring(
      open(repository),
      Effect.sync(() => (process.env["PATH"] = path))
    )
    assert.strictEqual(withoutGit.project.id, "global")
  }).pipe(provided)
)

it.live("records two clones that are opened at once, and removes a deleted one", () =>
  Effect.gen(function* () {
    const { db } = yield* Database
    // Three spellings of one remote, with and without the suffix and the user name. They have to
    // lead to the same identifier.
    const first = cloneOf("https://example.org/ann/paper.git")
    const gone = cloneOf("git@example.org:ann/paper")
    const kept = cloneOf("ssh://git@example.org/ann/paper.git")
    const { project } = yield* open(first)
    // The name shows later that concurrent openings keep the existing row instead of replacing it.
    yield* db`UPDATE project SET name = '论文' WHERE id = ${project.id}`

    // `first` is opened again among the others and must not end up in its own `sandboxes`. The
    // order of the others depends on which opening finishes first, hence `sameMembers` below.
    yield* Effect.forEach([gone, kept, first], open, { concurrency: "unbounded" })
    const again = (yield* open(first)).project
    assert.deepInclude(again, { id: project.id, name: "论文", worktree: first, vcs: "git" })
    assert.sameMembers([...again.sandboxes], [gone, kept])

    rmSync(gone, { recursive: true })
    mkdirSync(join(kept, "章节"))
    // Opening any folder of the project drops the vanished ones. A subfolder resolves to its
    // working tree and adds no entry of its own.
    const inside = yield* open(join(kept, "章节"))
    assert.strictEqual(inside.sandbox, kept)
    assert.deepStrictEqual(inside.project.sandboxes, [kept])
  }).pipe(provided)
)

it.live("conversations stay with their folder if a repository gets another remote", () =>
  Effect.gen(function* () {
    const { db } = yield* Database
    const paper = newRepository()
    const first = (yield* open(paper)).project
    // Without a remote, the identifier is kept inside of `.git`. That is why the copy below
    // belongs to the same project before it has ever been opened.
    assert.strictEqual(readFileSync(join(paper, ".git", "kestrune"), "utf8"), first.id)
    yield* db`UPDATE project SET name = '论文' WHERE id = ${first.id}`
    const copy = join(newFolder(), "copy")
    cpSync(paper, copy, { recursive: true })
    yield* addSession("of paper", first.id, paper)
    yield* addSession("of copy", first.id, copy)

    sh(paper, "git remote add origin https://example.org/ann/other.git")
    const second = (yield* open(paper)).project
    assert.notStrictEqual(second.id, first.id)
    assert.strictEqual(second.name, "论文")
    // Only the session of the changed repository moves. The copy lies outside of its working
    // trees, so the old project has to survive for it.
    assert.deepStrictEqual([yield* projectOf("of paper"), yield* projectOf("of copy")], [second.id, first.id])
    assert.strictEqual((yield* open(copy)).project.id, first.id)

    sh(paper, "git remote remove origin")
    // Opening has stored the remote's identifier in the repository, so it outlives the remote.
    assert.strictEqual((yield* open(paper)).project.id, second.id)
    rmSync(join(paper, ".git"), { recursive: true })
    yield* open(paper)
    assert.strictEqual(yield* projectOf("of paper"), "global")
  }).pipe(provided)
)

it.live("stores no identifier in a repository without commits", () =>
  Effect.gen(function* () {
    const folder = newFolder()
    sh(folder, "git init -q")
    const { project, sandbox } = yield* open(folder)
    // The identifier is global, but the folder is still its own working tree, because `vcs` is
    // known. Compare the plain folder above, which gets "/".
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

    sh(paper, "git remote add origin https://example.org/ann/moved.git")
    const { id } = (yield* open(paper)).project
    assert.strictEqual(yield* projectOf("moved"), id)
    assert.deepStrictEqual(yield* db`SELECT project_id FROM workspace WHERE id = 'w'`, [{ project_id: id }])
    // No other folder stays behind, so the old project's row has to disappear along with its
    // references. In the test with the copy, it remains.
    assert.deepStrictEqual(yield* db`SELECT id FROM project WHERE id = ${first.id}`, [])
    assert.deepStrictEqual(yield* db`SELECT project_id FROM project_directory WHERE directory = ${paper}`, [
      { project_id: id }
    ])
  }).pipe(provided)
)

it.live("also moves the conversations of subfolders and linked working trees, even if these are open", () =>
  Effect.gen(function* () {
    const projects = yield* Project
    const paper = newRepository("mkdir sub; echo 1 > sub/a")
    const linked = join(newFolder(), "linked")
    sh(paper, `git worktree add -q --detach '${linked}'`)
    const folders = [paper, join(paper, "sub"), linked]
    const first = (yield* open(paper)).project
    for (const folder of folders) yield* addSession(folder, (yield* open(folder)).project.id, folder)
    // The instance is open in a subfolder, so only its `worktree` connects it to the repository
    // that moves. `init` registers this very object, whose `project` is then replaced.
    const instance = { ...instanceIn(join(paper, "sub"), yield* Effect.scope, first), worktree: paper }
    yield* Effect.provideService(projects.init(), InstanceRef, instance)

    sh(paper, "git remote add origin https://example.org/ann/whole.git")
    const { id, sandboxes } = (yield* open(paper)).project
    // The fourth value comes from the open instance, which still had the first identifier until
    // this opening.
    assert.deepStrictEqual([...(yield* Effect.forEach(folders, projectOf)), instance.project.id], [id, id, id, id])
    assert.deepStrictEqual(sandboxes, [linked])
    assert.lengthOf(
      (yield* projects.list()).filter(({ worktree }) => worktree === paper),
      1
    )

    yield* projects.update({ projectID: id, name: "论文", icon: { color: "red" } })
    // Names neither `name` nor `color`, and both must survive the merge.
    yield* projects.update({ projectID: id, icon: { override: "data:," } })
    assert.deepInclude(instance.project, { name: "论文", icon: { color: "red", override: "data:," } })
  }).pipe(provided)
)

it.live("a repository keeps its project if it is renamed or temporarily unreadable", () =>
  Effect.gen(function* () {
    const paper = newRepository()
    const { id } = (yield* open(paper)).project
    yield* addSession("kept", id, paper)
    // Git no longer recognizes the folder, but `.git` is still there. The session must not fall
    // back to the global project, as it does after `.git` is deleted.
    sh(paper, "mv .git/HEAD .git/HEAD.away")
    const { project } = yield* open(paper)
    assert.deepStrictEqual([project.id, project.vcs, yield* projectOf("kept")], [id, undefined, id])

    sh(paper, 'mv .git/HEAD.away .git/HEAD; mv "$PWD" "$PWD 2"')
    // The old path has vanished, so the new one takes its place as `worktree` instead of joining
    // `sandboxes`.
    assert.deepInclude((yield* open(`${paper} 2`)).project, { id, vcs: "git", worktree: `${paper} 2`, sandboxes: [] })
  }).pipe(provided)
)

it.live("uses the favicon with the shortest path as the project's icon", () =>
  Effect.gen(function* () {
    // The nearer path has 13 characters and the deeper one 15, so "near" wins.
    const folder = newRepository("mkdir -p a/b; printf deep > a/b/favicon.ico; printf near > a/favicon.png")
    assert.strictEqual(yield* findIcon(yield* FSUtil, folder), `data:image/png;base64,${btoa("near")}`)
  }).pipe(Effect.provide(FSUtil.layer))
)
