/*
 * Moves a conversation between two working trees of a temporary Git repository and checks where
 * its uncommitted file ends up. Each row of the table gives the commands that prepare the
 * repository, a command that runs in the middle of the move, and the expected outcome and
 * contents. Git and the files are real, while the database is in memory and several services are
 * mocks. The test compares the file in both trees after the move, whether it succeeded or failed.
 */
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { EmptyTokens } from "#common/records/session.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { SessionRunState } from "#server/session/run-state.ts"
import { ControlPlaneMoveSession } from "#server/session/v2/move.ts"
import { newFolder, newRepository, sh } from "#test/repository.ts"

/**
 * The clean filter removes 二 from what Git stores for files in `new`, so a copy made from Git's
 * stored content would lack the character. The row that uses it expects the full "二" in the new
 * place.
 */
const filtering = "git config filter.cut.clean 'sed s/二//'; echo 'new/* filter=cut' > .git/info/attributes"

// The outcome is only a part of the text to look for: "stay in" comes from the error about files
// that were left behind.
it.live.each([
  ["is deleted from its old place", "true", "true", "moved", "二\n", ""],
  ["stays at its old place too if it changed meanwhile", "true", "echo 三 >> new/稿", "stay in", "二\n", "二\n三\n"],
  ["is moved completely even if a git filter shortens its content", filtering, "true", "moved", "二\n", ""]
] as const)("a new file that moves with its conversation %s", ([, prepare, write, outcome, copied, left]) => {
  const project = newRepository(`echo 1 > 旧; ${prepare}`)
  const worktree = join(newFolder(), "副本")
  // The file is written after the worktree was added and is never committed, so at first it exists
  // only in the old place.
  sh(project, `git worktree add -q '${worktree}'; mkdir new; echo 二 > new/稿`)
  // The project's id has to equal the one resolved for the destination, or the move is refused.
  // For this repository that is the hash of its commit.
  const session = {
    id: "ses_1",
    projectID: sh(project, "git rev-parse HEAD").trim(),
    cost: 0,
    tokens: EmptyTokens,
    time: { created: 1, updated: 1 },
    title: "t",
    location: { directory: join(project, "new") }
  }
  // The mocks define only the members the test relies on. `provide` and `exclusive` simply run the
  // work they are given.
  const services = LayerNode.compile(LayerNode.group([ControlPlaneMoveSession.node, EventV2.node]), [
    [Database.node, Database.at(":memory:")],
    [InstanceStore.node, Layer.mock(InstanceStore, { provide: (_, work) => work })],
    [LocationServiceMap.node, Layer.mock(LocationServiceMap, {})],
    [SessionRunState.node, Layer.mock(SessionRunState, { cancel: () => Effect.void, exclusive: (_, work) => work })],
    [WorkspaceService.node, Layer.mock(WorkspaceService, { status: () => [] })],
    [SessionStore.node, Layer.mock(SessionStore, { get: () => Effect.succeed(session) })]
  ])
  // The listener runs `write` in the old working tree when an event is published, which is how the
  // second row changes the file halfway.
  return Effect.gen(function* () {
    // The conversation is moved after its files were copied, and before they are deleted.
    yield* (yield* EventV2).listen(() => Effect.sync(() => sh(project, write)))
    const { moveSession } = yield* ControlPlaneMoveSession
    const moved = moveSession({ sessionID: session.id, destination: { directory: worktree }, moveChanges: true })
    // A failure becomes text instead of ending the test, so the files can be checked in that case
    // too.
    assert.include(yield* Effect.match(moved, { onSuccess: () => "moved", onFailure: String }), outcome)
    assert.strictEqual(sh(worktree, "cat new/稿"), copied)
    // `cat` fails if the file is gone. With `|| true` that gives an empty output, which is what ""
    // in the table means.
    assert.strictEqual(sh(project, "cat new/稿 || true"), left)
  }).pipe(Effect.provide(services))
})
