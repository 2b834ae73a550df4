/*
 * Drives a mounted timeline in a browser against a started server, and checks where its rows stand
 * on the screen. Each test writes numbered questions, opens the conversation and then scrolls,
 * navigates or streams an answer. Results that take time are polled; those that must hold
 * throughout are checked frame by frame, or again after some frames, because rows that are
 * measured late could still move the view. Requests for older messages are recognised by `before=`
 * in their URL.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"
import { startServer } from "#renderer/test/server.ts"
import { createSession, prompt } from "#renderer/test/state.tsx"
import { openTimeline, SLOW, writeQuestions } from "#renderer/test/timeline.tsx"

vi.setConfig({ testTimeout: 120_000 })

async function withQuestions(count: number) {
  const server = await startServer()
  const sessionID = await createSession(server, { title: "很长的对话" })
  const ids = await writeQuestions(server, sessionID, count)
  const pages = async () => (await server.relay.requests()).filter(({ url }) => url.includes("/message?"))
  return { server, sessionID, ids, pages }
}

/**
 * A missing element gives NaN, which fails the comparisons below, so polling goes on until the
 * element exists.
 */
const topOf = (element: Element | null) => element?.getBoundingClientRect().top ?? NaN
const anchorOf = (id: string | undefined) => document.getElementById(`message-${id}`)

test("a conversation opens at its end, and loading older messages doesn't move the visible rows", async () => {
  const { server, sessionID, ids, pages } = await withQuestions(200)
  const view = await openTimeline(server, sessionID)
  await expect.poll(() => topOf(anchorOf(ids.at(-1)))).toBeLessThan(600)
  expect(view.distance()).toBeLessThanOrEqual(2)
  expect(await pages()).toHaveLength(1)

  while (view.model.history.hasMore()) {
    const known = view.model.messages().length
    // Delays the response until scrolling has stopped.
    const release = holdRequests("before=")
    while (view.root().scrollTop > 0) await mouse.wheel(-1500)
    await waitForFrames(20)
    const row = view.firstInView()
    const top = topOf(row)
    release()
    // `after` stays 0 until the released page has arrived, since `Number(false)` adds nothing, and
    // then counts 60 frames. So the row's place is checked both while waiting and while new rows
    // are added above it.
    for (let after = 0; after < 60; after += Number(view.model.messages().length > known)) {
      await waitForFrames(1)
      expect(Math.abs(topOf(row) - top)).toBeLessThanOrEqual(1)
    }
    // The same element must survive, not a new one for the same message, and the number of
    // rendered rows stays below 100 however many of the 200 messages are loaded.
    expect(row.isConnected).toBe(true)
    expect(view.rows().length).toBeLessThan(100)
  }

  while (view.root().scrollTop > 0) await mouse.wheel(-1500)
  await waitForFrames(20)
  expect(view.firstInView().textContent).toContain("问题 0")
  expect(view.model.messages().map(({ id }) => id)).toEqual(ids)
  expect(await pages()).toHaveLength(3)

  // When the user returns, only the last page is shown, and older messages come from the cache.
  const address = view.location.pathname
  view.navigate("/")
  await expect.poll(view.scroll.scroller).toBeUndefined()
  view.navigate(address)
  await expect.poll(() => view.model.messages().length).toBe(60)
  view.navigate(`${address}#message-${ids[0]}`)
  // `scrollOffsetOf` puts a message right below the sticky title, which here is 48 pixels from the
  // top of the viewport.
  await expect.poll(() => topOf(anchorOf(ids[0]))).toBe(48)
  expect((await pages()).filter(({ url }) => url.includes("before="))).toHaveLength(2)
})

test("Page Up scrolls by a full page even through rows that were never measured", async () => {
  const { server, sessionID } = await withQuestions(60)
  const view = await openTimeline(server, sessionID)
  await waitForFrames(10)
  view.root().focus()
  for (let press = 0; press < 3; press++) {
    const row = view.firstInView()
    const top = topOf(row)
    await userEvent.keyboard("{PageUp}")
    // The row moves down by 480 pixels, one page. The second check, 20 frames later, catches a
    // shift that comes only once the new rows are measured.
    await expect.poll(() => Math.abs(topOf(row) - top - 480), SLOW).toBeLessThanOrEqual(1)
    await waitForFrames(20)
    expect(Math.abs(topOf(row) - top - 480)).toBeLessThanOrEqual(1)
  }
  await userEvent.keyboard("{End}")
  await expect.poll(view.distance).toBeLessThanOrEqual(2)
})

test("a selection stays complete when the user scrolls far between its two ends", async () => {
  const { server, sessionID } = await withQuestions(50)
  const view = await openTimeline(server, sessionID)
  const selection = getSelection()!
  await waitForFrames(10)
  const last = view.rows("UserMessage").at(-1)!
  // The selection is made backwards, from the end of the last question to its start. `extend`
  // below moves only the focus, so the anchor stays at the end while the focus jumps to the first
  // question.
  selection.setBaseAndExtent(last, last.childNodes.length, last, 0)
  while (view.root().scrollTop > 0) await mouse.wheel(-1500)
  await waitForFrames(20)
  selection.extend(view.rows("UserMessage")[0]!, 0)
  const numbers = () => [...selection.toString().matchAll(/问题 (\d+)/g)].map(([, number]) => Number(number))
  // The text has the numbers 0 to 49 in order only if the questions between the two ends are in
  // the document too.
  await expect.poll(numbers).toEqual([...Array(50).keys()])
  selection.removeAllRanges()
  await expect.poll(() => view.rows().length).toBeLessThan(50)
})

test("the timeline follows an answer until the user scrolls up, and doesn't re-render earlier turns", async () => {
  const { server, sessionID } = await withQuestions(20)
  const lines = (from: number) =>
    Array.from({ length: 60 }, (_, index) => [`第 ${from + index} 行\n\n`, { wait: 10 }]).flat()
  // The answer stops at each gate until the test opens it, which leaves time to set up the
  // observer before `a` and to scroll up before `b`.
  await server.model.say(["开始\n\n", { gate: "a" }, ...lines(0), { gate: "b" }, ...lines(60), { gate: "c" }])
  const view = await openTimeline(server, sessionID)
  const shows = (text: string) => view.rows("AssistantPart")[0]?.textContent.includes(text)
  const turn = prompt(server, sessionID)
  await expect.poll(() => shows("开始"), SLOW).toBe(true)
  await waitForFrames(10)

  const changes: MutationRecord[] = []
  const observer = new MutationObserver((records) => changes.push(...records))
  const everything = { subtree: true, childList: true, attributes: true, characterData: true }
  // The last row is left out because the answer grows in it.
  for (const row of view.rows().slice(0, -1)) observer.observe(row, everything)
  await server.model.open("a")
  const place = view.rows("AssistantPart")[0]!.closest<HTMLElement>("[data-timeline-key]")!
  while (!shows("第 59 行")) {
    await waitForFrames(1)
    expect(view.distance()).toBeLessThanOrEqual(2)
    // The row's box has the height of its content in every frame, so no new line is ever hidden.
    expect(place.clientHeight).toBe(place.firstElementChild?.clientHeight)
  }
  expect(changes).toEqual([])

  await waitForFrames(10)
  await mouse.wheel(-100)
  await expect.poll(view.distance).toBeGreaterThan(90)
  await waitForFrames(20)
  // New lines are added below the view, so the offset must stay exactly the same, not merely
  // close.
  const offset = view.root().scrollTop
  await server.model.open("b")
  while (!shows("第 119 行")) {
    await waitForFrames(1)
    expect(view.root().scrollTop).toBe(offset)
  }

  await page.getByRole("button", { name: "回到最新消息" }).click()
  await expect.poll(view.distance).toBeLessThanOrEqual(2)
  await server.model.open("c")
  await turn
  await expect.element(page.getByRole("button", { name: "复制回答" })).toBeInViewport()
})

test("a hash loads history until its message is found, and commands go to the previous and next message", async () => {
  const { server, sessionID, ids } = await withQuestions(140)
  const view = await openTimeline(server, sessionID, { hash: `#message-${ids[10]}` })
  await expect.poll(() => topOf(anchorOf(ids[10])), SLOW).toBe(48)

  // The message reached through the hash is the active one, so the offset counts from it and not
  // from the reading line.
  view.scroll.navigateMessageByOffset(-1)
  await expect.poll(() => topOf(anchorOf(ids[9]))).toBe(48)
  expect(view.location.hash).toBe(`#message-${ids[9]}`)

  view.scroll.scrollToMessage({ id: ids.at(-1)! }, "auto")
  // One step past the last message has no target, so `resumeScroll` clears the hash and follows
  // the end again.
  view.scroll.navigateMessageByOffset(1)
  await expect.poll(() => view.location.hash).toBe("")
  await waitForFrames(10)
  expect(view.distance()).toBeLessThanOrEqual(2)
})

test("after one message was reached, a hash can still lead to a much older one", async () => {
  const { server, sessionID, ids } = await withQuestions(160)
  const view = await openTimeline(server, sessionID, { hash: `#message-${ids[150]}` })
  await expect.poll(() => topOf(anchorOf(ids[150])), SLOW).toBe(48)
  view.navigate(`${view.location.pathname}#message-${ids[20]}`)
  await expect.poll(() => topOf(anchorOf(ids[20])), SLOW).toBe(48)
  await waitForFrames(10)
  expect(topOf(anchorOf(ids[20]))).toBe(48)
})

test("a failed request for history shows an error, and is repeated only when the user clicks retry", async () => {
  const { server, sessionID, ids } = await withQuestions(70)
  const real = fetch
  let refused = 0
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation(async (request, options) => {
    if (!urlOf(request).includes("before=")) return real(request, options)
    refused++
    return Response.json({}, { status: 400 })
  })
  await openTimeline(server, sessionID, { hash: `#message-${ids[2]}` })
  await expect.element(page.getByText("无法加载更早的消息。"), SLOW).toBeVisible()
  await waitForFrames(30)
  // 30 frames leave room for repeats, as automatic loading needs only one frame to start once it
  // is possible.
  expect(refused).toBe(1)

  spy.mockImplementation(real)
  await page.getByRole("button", { name: "重试" }).click()
  await expect.poll(() => topOf(anchorOf(ids[2])), SLOW).toBe(48)
})

test("another session opens at its end, wherever the user was in the previous one", async () => {
  const { server, sessionID } = await withQuestions(30)
  const other = await createSession(server)
  const ids = await writeQuestions(server, other, 30)
  const view = await openTimeline(server, sessionID)
  await mouse.wheel(-600)
  await expect.poll(view.distance).toBeGreaterThan(500)
  // The timeline is not left for another page in between, so scroll state of the first session
  // could carry over to the second.
  view.navigate(view.location.pathname.replace(sessionID, other))
  await expect.poll(() => topOf(anchorOf(ids.at(-1))), SLOW).toBeLessThan(600)
  expect(view.distance()).toBeLessThanOrEqual(2)
})

const urlOf = (request: RequestInfo | URL) => (request instanceof Request ? request.url : String(request))

/**
 * Delays requests whose URL contains `part`. The returned function first puts the earlier `fetch`
 * back and then lets the held requests go on.
 */
function holdRequests(part: string) {
  const real = fetch
  const held = Promise.withResolvers<void>()
  vi.stubGlobal("fetch", async (request: RequestInfo | URL, options?: RequestInit) => {
    if (urlOf(request).includes(part)) await held.promise
    return real(request, options)
  })
  return () => {
    vi.stubGlobal("fetch", real)
    held.resolve()
  }
}
