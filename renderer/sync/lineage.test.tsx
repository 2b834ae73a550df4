import { createSignal, ErrorBoundary } from "solid-js"
import { expect, test } from "vitest"
import { createState } from "#renderer/kit/state.ts"
import { createSessionLineage } from "#renderer/sync/lineage.ts"
import { sessionNotFoundError } from "#renderer/sync/session/error.ts"
import { mount } from "#renderer/test/platform.tsx"

async function openRoute(first: string) {
  const [id, setID] = createSignal(first)
  const [known, update] = createState<Record<string, string>>({ cached: "绪论" })
  const [isLost, setLost] = createSignal(false)
  const requests = new Map<string, PromiseWithResolvers<void>>()
  const source = {
    peek: (id: string) => known[id],
    resolve: (id: string) => requests.set(id, Promise.withResolvers()).get(id)!.promise
  }
  function Route() {
    const lineage = createSessionLineage(id, () => source, isLost)
    return <>{lineage() ?? "waiting"}</>
  }
  const { container } = await mount(() => (
    <ErrorBoundary fallback={(error: Error) => error.message}>
      <Route />
    </ErrorBoundary>
  ))
  return { setID, setLost, update, requests, shown: () => container.textContent }
}

test("a loaded session causes no request, and the error of a previously shown session is ignored", async () => {
  const route = await openRoute("cached")
  expect([route.shown(), route.requests.size]).toEqual(["绪论", 0])
  route.setID("left")
  route.setID("next")
  route.requests.get("left")!.reject(new Error("late"))
  await Promise.resolve()
  expect(route.shown()).toBe("waiting")
  route.update((draft) => (draft["next"] = "结论"))
  expect(route.shown()).toBe("结论")
})

test("the error boundary gets the error if the request fails or the session is still missing", async () => {
  const failed = await openRoute("a")
  const orphan = await openRoute("b")
  failed.requests.get("a")!.reject(new Error("连接中断"))
  orphan.requests.get("b")!.resolve()
  await expect.poll(failed.shown).toBe("连接中断")
  await expect.poll(orphan.shown).toBe(sessionNotFoundError("b").message)
})

test("a session that is opened while the connection is lost is loaded after it is restored", async () => {
  const route = await openRoute("cached")
  route.setLost(true)
  route.setID("a")
  const first = route.requests.get("a")!
  first.reject(new TypeError("Failed to fetch"))
  await Promise.allSettled([first.promise])
  expect(route.shown()).toBe("waiting")
  route.setLost(false)
  expect(route.requests.get("a")).not.toBe(first)
})
