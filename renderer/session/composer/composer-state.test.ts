import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { createSessionComposerController } from "#renderer/session/composer/composer-state.ts"
import { createTodoDock, type TodoState } from "#renderer/session/dock/todo-dock-state.ts"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage, prompt } from "#renderer/test/state.tsx"

test(
  "a permission request blocks the prompt until it is answered, and is answered only once",
  { timeout: 60_000 },
  async () => {
    const server = await startServer({ config: { permission: { bash: "ask" } } })
    const sessionID = await createSession(server, { title: "引言" })
    const page = await openPage(server, createSessionComposerController)
    await page.show(sessionID)
    await server.model.say({ call: "bash", with: { command: "echo 好", description: "问好" } }, "完成")
    const turn = prompt(server, sessionID)
    await expect.poll(page.blocked).toBe(true)

    await Promise.all([page.decide("once"), page.decide("reject"), turn])
    expect(page.blocked()).toBe(false)
    const replies = (await server.relay.requests()).filter(
      ({ method, url }) => method === "POST" && url.includes("/permission")
    )
    expect(replies).toHaveLength(1)
  }
)

test("the task list closes with an animation, but disappears at once when the session changes", () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const [sessionID, setSessionID] = createSignal("a")
  const [state, setState] = createSignal<TodoState>("open")
  const dock = createRoot((dispose) => {
    onTestFinished(dispose)
    return createTodoDock({ sessionID, state })
  })
  const flags = () => [dock.dock(), dock.closing()]

  setState("close")
  expect(flags()).toEqual([true, true])
  setState("open")
  vi.advanceTimersByTime(400)
  expect([...flags(), dock.opening()]).toEqual([true, false, false])
  setState("close")
  vi.advanceTimersByTime(400)
  expect(flags()).toEqual([false, false])

  setState("open")
  setState("close")
  setSessionID("b")
  expect(flags()).toEqual([false, false])
})
