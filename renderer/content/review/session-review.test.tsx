/*
 * Tests the list of changed files and its scroll memory in a real browser, as the results depend
 * on layout. One helper mounts the list with its open and focused files in signals, and records
 * which files were drawn. The scroll memory is tested separately, on plain blocks whose heights
 * the test changes.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createScrollMemory } from "#renderer/content/review/scroll.ts"
import { SessionReview } from "#renderer/content/review/session-review.tsx"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { mount } from "#renderer/test/platform.tsx"
import "#renderer/style.css"

const change = (file: string, additions = 10) => ({ file, additions, deletions: 0 })

/**
 * By default, one file has 1001 lines, just above the limit for showing it at once, and one has
 * none and can't be expanded.
 */
async function show(diffs = [change("a/长.csv", 1001), change("权限.sh", 0), ...chapters.map((file) => change(file))]) {
  const [open, setOpen] = createSignal<readonly string[]>([])
  const [focused, focus] = createSignal<string>()
  const drawn: string[] = []
  await mount(() => (
    <div style={{ display: "flex", height: "400px" }}>
      <SessionReview
        title="更改"
        empty="没有更改"
        diffs={diffs}
        diffStyle="unified"
        onDiffStyleChange={undefined}
        open={open()}
        onOpenChange={setOpen}
        onViewFile={vi.fn()}
        focusedFile={focused()}
        forgetFocusedFile={() => focus()}
      >
        {(path) => {
          drawn.push(path)
          return <p style={{ height: "240px" }}>{path} 的更改</p>
        }}
      </SessionReview>
    </div>
  ))
  return { open, focus, drawn }
}

/**
 * Gives the chapters 10 to 49. The function above reads this only when it is called, so it may be
 * declared later.
 */
const chapters = Array.from({ length: 40 }, (_, at) => `第 ${at + 10} 章.md`)

test("of many expanded files only those near the view are rendered, and a long change only on request", async () => {
  const { open, focus, drawn } = await show()
  await page.getByRole("button", { name: "全部展开" }).click()
  // The file without lines is left out, and the folder comes before the files.
  expect(open()).toEqual(["a/长.csv", ...chapters])
  await expect.element(page.getByText("第 10 章.md 的更改")).toBeVisible()
  // 41 files are expanded, but at 240 px each, few fit near a view of 400 px.
  expect(drawn.length).toBeLessThan(8)
  expect(drawn).not.toContain("a/长.csv")
  await page.getByRole("button", { name: "显示更改" }).click()
  await expect.element(page.getByText("a/长.csv 的更改")).toBeVisible()

  await page.getByRole("button", { name: "全部收起" }).click()
  focus("第 45 章.md")
  await expect.element(page.getByText("第 45 章.md 的更改")).toBeInViewport()
  // The focused file is the only one opened, and the scrolling must not draw the chapters on the
  // way to it.
  expect([open(), drawn.includes("第 30 章.md")]).toEqual([["第 45 章.md"], false])
  await expect.element(page.getByRole("button", { name: "权限.sh 已修改" })).toBeDisabled()
})

test("the reader's place in a file is restored while the list grows, until the user scrolls", async () => {
  const [height, setHeight] = createSignal(300)
  const [pictureHeight, setPictureHeight] = createSignal(30)
  const save = vi.fn()
  let memory!: ReturnType<typeof createScrollMemory>
  const { container } = await mount(() => {
    memory = createScrollMemory({ x: 0, y: 40, file: "二.md" }, save)
    return (
      <ScrollView style={{ height: "200px" }} viewportRef={memory.attach} onScroll={memory.handleScroll}>
        <div>
          <div data-path="一.md" style={{ height: `${height()}px` }} />
          <div data-path="二.md" style={{ height: "970px" }} />
          <div data-path="图.png" style={{ height: `${pictureHeight()}px` }} />
        </div>
      </ScrollView>
    )
  })
  const viewport = container.querySelector(".scroll-view__viewport")!
  // 300 px of the first block, and 40 px into the second.
  await expect.poll(() => viewport.scrollTop).toBe(340)
  setHeight(2000)
  await expect.poll(() => viewport.scrollTop).toBe(2040)
  // Restoring causes scroll events of its own, which must not be saved as the reader's place.
  expect(save).not.toHaveBeenCalled()

  // The click ends the restoring. Otherwise the scrolling below would be ignored, and undone when
  // the list grows.
  await userEvent.click(viewport)
  viewport.scrollTo(0, 500)
  await expect.poll(() => save.mock.lastCall).toEqual([{ x: 0, y: 500, file: "一.md" }])
  setHeight(3000)
  await expect.poll(() => viewport.scrollHeight).toBe(4000)
  expect(viewport.scrollTop).toBe(500)
  memory.scrollToFile("图.png")
  // The picture starts at 3000 + 970 = 3970, but a list of 4000 px in a view of 200 px scrolls no
  // further than 3800.
  await expect.poll(() => viewport.scrollTop).toBe(3800)
  setPictureHeight(600)
  // With the taller picture, the limit is 4570 - 200 = 4370, so its top can be reached.
  await expect.poll(() => viewport.scrollTop).toBe(3970)
})
