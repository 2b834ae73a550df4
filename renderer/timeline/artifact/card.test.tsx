/*
 * Mounts tool calls that read, write or edit files, and checks in a real browser how their cards
 * preview, collapse and load these files. A test plays a later call of the agent by pushing
 * another part to the message "m", and a call for the same path must update the existing card.
 * What happens inside a frame can't be read from outside, so the test pages report it with
 * messages, which `listenToFrames` collects. Frames start and answer asynchronously, so a check
 * waits for such a report before it asserts that something else has not happened.
 */
import { createSignal, Show } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { isRecord } from "#common/json.ts"
import type { FileContent } from "#common/records/file.ts"
import { artifactScrollEvent } from "#renderer/kit/scroll/auto-scroll.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { mountParts, toolPart } from "#renderer/test/parts.tsx"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"

/**
 * Calls without a path all write the same file, and so share a card.
 */
const write = (id: string, content: string, filePath = "p.html") => toolPart(id, "write", { filePath, content })
/**
 * `value` is an expression that the page evaluates, so a text needs its own quotes inside the
 * string.
 */
const tell = (value: string) => `<script>parent.postMessage({ told: ${value} }, "*")</script>`
const button = (name: string) => page.getByRole("button", { name, exact: true })
const frames = () => [...document.querySelectorAll("iframe")]

/**
 * Returns an array that keeps growing during the test. Events for which `read` gives undefined are
 * left out. The controller itself can serve as the listener's options, because it has a `signal`.
 */
function listen<Heard>(type: string, read: (event: Event) => Heard | undefined) {
  const heard: Heard[] = []
  const listening = new AbortController()
  addEventListener(type, (event) => heard.push(...[read(event)].filter((value) => value !== undefined)), listening)
  onTestFinished(() => listening.abort())
  return heard
}

/**
 * Other messages, such as those that report the wheel, have no `told` and are skipped.
 */
const listenToFrames = () =>
  listen("message", (event) => (event instanceof MessageEvent && isRecord(event.data) ? event.data["told"] : undefined))

test("a page that the agent has written runs in a sandbox, passes on the wheel at its end, and is updated in place", async () => {
  const told = listenToFrames()
  const scrolled = listen(artifactScrollEvent, (event) =>
    event instanceof CustomEvent ? event.detail.delta : undefined
  )
  const title = document.title
  // The script tries to rename the application's window. The sandbox must prevent this, so the
  // title is compared below.
  const html = `<!doctype html><body style="height: 3000px"><script>parent.document.title = "夺"</script>`
  // "CSS1Compat" proves that the doctype still takes effect. "$&" has a special meaning in the
  // replacement text of `String.replace`, so it arrives intact only if the page isn't inserted
  // that way.
  const { update } = await mountParts([write("a", html + tell('document.compatMode + "$&"'))])
  await expect.poll(() => told).toEqual(["CSS1Compat$&"])
  expect([frames().map((frame) => frame.sandbox.value), document.title]).toEqual([["allow-scripts"], title])

  // Comes from the application's own window and not from the frame, so 7 must be missing from the
  // deltas below.
  postMessage({ type: "kestrune:artifact-wheel", delta: 7 }, "*")
  await mouse.move(frames()[0]!)
  // Each attempt turns the wheel again, so the same deltas recur and the set keeps one of each.
  await expect.poll(() => mouse.wheel(5000).then(() => [...new Set(scrolled)])).toEqual([0, 2000])

  update((draft) => draft.part["m"]!.push(write("b", tell('"第二稿"'))))
  await expect.poll(() => told.at(-1)).toBe("第二稿")
  // A second frame would mean that the new version got its own card.
  expect(frames()).toHaveLength(1)
})

test.for([
  ["whose text was clicked gives the keys back to the application", "", true],
  ["that handles keys itself keeps them", `<script>addEventListener("keydown", () => {})</script>`, false],
  ["whose field was clicked keeps the keys", `<textarea style="position: fixed; inset: 0"></textarea>`, false]
] as const)("a page %s", async ([, html, isGivenBack]) => {
  // A click inside a frame doesn't reach this document by itself, so an entry here is one that the
  // application has triggered on the frame.
  const clicked = listen("click", ({ target }) => target)
  const told = listenToFrames()
  // Claims a click that hasn't happened. It must have no effect.
  const lie = `<script>parent.postMessage({ type: "kestrune:artifact-click" }, "*")</script>`
  // Proves that the real click has reached the page, so an empty `clicked` can't come from a
  // missed click.
  const reply = `<script>addEventListener("click", () => parent.postMessage({ told: "点击" }, "*"))</script>`
  // The report "运行" is sent last. Messages of a page arrive in order, so once it is here, the
  // false claim has arrived too.
  await mountParts([write("a", `图${html}${reply}${lie}${tell('"运行"')}`)])
  await expect.poll(() => told).toEqual(["运行"])
  expect(clicked).toEqual([])
  await mouse.click(frames()[0]!)
  await expect.poll(() => told).toEqual(["运行", "点击"])
  expect(clicked).toEqual(isGivenBack ? frames() : [])
})

test("outside the desktop app, a page runs only after a click", async () => {
  const platform: Platform = { ...createTestPlatform(), platform: "web" }
  await mountParts([write("a", "第一稿")], { platform })
  await expect.element(button("显示预览")).toBeVisible()
  // Checked only after the button is visible, since before that the card might simply not be
  // rendered yet.
  expect(frames()).toEqual([])
  await button("显示预览").click()
  await expect.poll(frames).toHaveLength(1)
})

test("at most three pages run at a time, and only those in view", async () => {
  await page.viewport(800, 1500)
  const { container } = await mountParts(["a", "b", "c", "d", "e"].map((id) => write(id, id, `${id}.html`)))
  const running = () => frames().map((frame) => frame.title)
  await expect.poll(running).toHaveLength(3)
  // At most three of these four can run, so one is always found. Starting it must stop another,
  // because the number stays at three.
  const waiting = ["a.html", "b.html", "c.html", "d.html"].find((name) => !running().includes(name))
  await button("显示预览").click()
  expect(running()).toHaveLength(3)
  expect(running()).toContain(waiting)
  // Moves all cards below the window, which is 1500 pixels high.
  container.style.marginTop = "2000px"
  await expect.poll(running).toEqual([])
})

test("a long file name does not truncate the short name of its folder", async () => {
  await page.viewport(360, 600)
  const name = `${"行距与阅读疲劳的眼动研究".repeat(3)}.md`
  await mountParts([write("a", "", `下载/${name}`)])
  const folder = page.getByText("下载/", { exact: true }).element()
  // The two widths are equal only if no part of the folder's name is cut off.
  expect(folder.clientWidth).toBe(folder.scrollWidth)
})

test("the fullscreen view and the chosen tab survive when the card is unmounted, and show a later version of the file", async () => {
  const [inList, setInList] = createSignal(true)
  const { update } = await mountParts([write("a", "第一稿", "摘要.md")], {
    around: (parts) => <Show when={inList()}>{parts()}</Show>
  })
  await button("全屏查看").click()
  // Must come before the card is unmounted, because the card itself passes a later version on to
  // the fullscreen view.
  update((draft) => draft.part["m"]!.push(write("b", "第二稿", "摘要.md")))
  setInList(false)
  await expect.element(page.getByRole("dialog").getByText("第二稿")).toBeVisible()
  await userEvent.keyboard("{Escape}")

  setInList(true)
  await button("源文件").click()
  // Unmounts and mounts the card without another click, so the source can appear only if the
  // chosen tab is kept outside the card.
  setInList(false)
  setInList(true)
  await expect.element(page.getByTestId("file")).toHaveTextContent("第二稿")
})

test("a file that the agent reads is collapsed, and its card keeps the user's choice when the file is edited", async () => {
  // An edit has no full text in its input. The card gets it from `after` in the metadata.
  const edit = (id: string, after: string) =>
    toolPart(id, "edit", { filePath: "p.html" }, { metadata: { filediff: { file: "p.html", after } } })
  const told = listenToFrames()
  const { update } = await mountParts([toolPart("a", "read", { filePath: "p.html" }), write("b", "图", "图.svg")])
  await expect.poll(() => frames().map((frame) => frame.title)).toEqual(["图.svg"])
  await button("展开").click()
  // Two edits arrive in one update, and the last one counts. The preview stays open because the
  // user expanded the file while it was only read.
  update((draft) => draft.part["m"]!.push(edit("c", tell('"二"')), edit("d", tell('"三"'))))
  await expect.poll(() => told.at(-1)).toBe("三")

  // This is the code tab, which has another label for an edit. The choice must survive the next
  // edit, so the page's frame stays away.
  await button("改动").click()
  update((draft) => draft.part["m"]!.push(edit("e", tell('"四"'))))
  await expect.element(page.getByTestId("file").first()).toBeVisible()
  expect(frames().map((frame) => frame.title)).toEqual(["图.svg"])
})

test("the card of a text has a tab for its source, the card of a picture doesn't", async () => {
  const text = "# 热岛\n\n城市**热岛**效应。"
  const display = { type: "file", text, truncated: false, lineStart: 1 }
  await mountParts([
    toolPart("a", "read", { filePath: "笔记.md" }, { metadata: { display } }),
    toolPart("b", "read", { filePath: "图.png" })
  ])
  await button("展开").first().click()
  await button("源文件").click()
  // The matcher joins white space, so the blank line counts as one space. The asterisks show that
  // this is the source and not the rendered text.
  await expect.element(page.getByTestId("file")).toHaveTextContent("# 热岛 城市**热岛**效应。")
  // The first card's button now reads "收起", so this one belongs to the picture.
  await button("展开").click()
  await expect.element(button("收起").nth(1)).toBeVisible()
  expect(button("源文件").elements()).toHaveLength(1)
})

test("a partly read file is loaded when its card is expanded, and after a failure only when the user refreshes", async () => {
  const [content, setContent] = createSignal<FileContent>()
  // Resolves without providing any content. This counts as a failure, because the card judges a
  // load by whether the file's content is there afterwards.
  const loadFile = vi.fn(async () => {})
  const display = { type: "file", text: "半篇", truncated: true, lineStart: 1 }
  await mountParts([toolPart("a", "read", { filePath: "论文.tex" }, { metadata: { display } })], {
    display: { loadFile, getFileContent: content }
  })
  expect(loadFile).not.toHaveBeenCalled()
  await button("展开").click()
  await expect.element(page.getByText("无法在这里预览这个文件。")).toBeVisible()
  await button("收起").click()
  // Would load again if the card didn't remember the failure.
  await button("展开").click()
  expect(loadFile).toHaveBeenCalledOnce()

  // From now on, loading fills the content, and the refresh is what makes the card try again.
  loadFile.mockImplementation(async () => void setContent({ type: "text", content: "全文" }))
  await button("刷新").click()
  await expect.element(page.getByRole("region")).toHaveTextContent("全文")
})
