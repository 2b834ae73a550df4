/*
 * Checks that a late answer for the former account can't replace the one for the current account.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { createWorkspacePlacements, ManagedWorkspacesProvider } from "#renderer/state/project/managed-workspaces.ts"
import { mountValue } from "#renderer/test/platform.tsx"

test("a folder counts as neither managed nor the user's own until it was inspected for the signed-in account", async () => {
  const [identity, setIdentity] = createSignal("first")
  const asks: PromiseWithResolvers<{ managed: boolean }>[] = []
  // `push` returns the new length, so subtracting 1 gives the entry just added: the first call
  // waits for `asks[0]`.
  const inspect = () => asks[asks.push(Promise.withResolvers()) - 1]!.promise
  const { value: placements } = await mountValue(() => createWorkspacePlacements(() => ["/论文"]), {
    wrapper: (props) => (
      <ManagedWorkspacesProvider identity={identity()} authorized inspect={inspect} ensure={vi.fn()}>
        {props.children}
      </ManagedWorkspacesProvider>
    )
  })
  const placed = () => [placements.isManaged("/论文"), placements.isUserFolder("/论文")]
  expect(placed()).toEqual([false, false])

  setIdentity("second")
  // The answers arrive in reverse order. The one asked for "first" no longer matches the identity,
  // so its `true` is dropped.
  asks[1]!.resolve({ managed: false })
  asks[0]!.resolve({ managed: true })
  await asks[0]!.promise
  expect(placed()).toEqual([false, true])
})
