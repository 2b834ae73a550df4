/*
 * Runs the PDF view in a real browser with generated PDFs, because scrolling, canvas sizes and
 * text selection need real layout. `showPdf` mounts the view in a box of fixed size and waits for
 * the first drawn page; the tests then change props, size or visibility and measure the page
 * elements. Pages are found by their Chinese labels, and each generated page is recognised by its
 * text "中文".
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import type { LatexPdfViewProps } from "#renderer/latex/pdf/pdf-controller.ts"
import { LatexPdfView } from "#renderer/latex/pdf/pdf-view.tsx"
import { bytesOf, chinesePdf } from "#renderer/test/files/make.ts"
import { mount } from "#renderer/test/platform.tsx"

const LOADED = { timeout: 20_000 }

/**
 * Each call makes a new address, even for equal bytes, so the view treats the result as a new PDF.
 */
const addressOf = (bytes: Uint8Array<ArrayBuffer>) => URL.createObjectURL(new Blob([bytes]))
const pageElement = (number: number) => document.querySelector(`[aria-label="第 ${number} 页"]`)
const canvasOf = (number: number) => pageElement(number)?.querySelector("canvas")
/**
 * `requestAnimationFrame` receives the promise's resolve function as its callback.
 */
const nextFrame = () => new Promise(requestAnimationFrame)

/**
 * `given` comes last and so can replace the default address and job. The spy for reverse search is
 * set after the props and always wins.
 */
async function showPdf(pages: number, given: Partial<LatexPdfViewProps> = {}) {
  const [props, update] = createState({ url: addressOf(chinesePdf(pages)), job: "j1", ...given })
  const set = (change: Partial<LatexPdfViewProps>) => update((draft) => Object.assign(draft, change))
  const onReverseSearch = vi.fn()
  const { container } = await mount(() => <LatexPdfView {...props} onReverseSearch={onReverseSearch} />)
  container.style.cssText = "width: 400px; height: 600px"
  const scroller = container.querySelector('[data-slot="pdf-scroller"]')!
  const topOf = (number: number) =>
    pageElement(number)!.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  const drawn = (number: number) => expect.poll(() => pageElement(number)?.textContent, LOADED).toBe("中文")
  await drawn(given.page ?? 1)

  /** Resolves when the new PDF is visible, and fails if the page has no picture at any time. */
  async function compile(pages: number, watched: number) {
    // A changed canvas element is the sign that the new PDF has taken over. Until then each frame
    // is checked, so even one blank frame fails the test.
    const old = canvasOf(watched)
    set({ url: addressOf(chinesePdf(pages)), job: "j2" })
    do {
      await nextFrame()
      expect(canvasOf(watched)?.width).toBeGreaterThan(0)
    } while (canvasOf(watched) === old)
  }
  return { props, set, container, scroller, topOf, drawn, compile, onReverseSearch }
}

// The request for page 3 is handled once per revision. That is why the later compiles leave the
// reader at page 101, and only revision 2 scrolls back.
test("the scroll position survives compiles, failures and hiding, and the page that a tool requests is shown once", async () => {
  const { set, container, scroller, topOf, drawn, compile } = await showPdf(200, { page: 3, revision: 1 })
  expect(topOf(3)).toBe(12)

  scroller.scrollTop = scroller.scrollHeight / 2
  await drawn(101)
  const before = topOf(101)
  await compile(230, 101)
  expect(topOf(101)).toBe(before)
  // Of 230 pages, only those near the view may hold a canvas.
  expect(document.querySelectorAll("canvas").length).toBeLessThanOrEqual(10)

  // These bytes are no PDF. The view shows its failure message and must still remember the
  // position for the next good compile.
  set({ url: addressOf(bytesOf("not a paper")) })
  await expect.element(page.getByRole("alert"), LOADED).toHaveTextContent("无法打开 PDF，请重新编译。")
  container.hidden = true
  await compile(200, 101)
  container.hidden = false
  await expect.poll(() => topOf(101)).toBe(before)

  container.hidden = true
  // Two frames give the view time to notice that it is hidden before the new request arrives.
  await nextFrame().then(nextFrame)
  set({ revision: 2 })
  container.hidden = false
  await expect.poll(() => topOf(3)).toBe(12)
})

test("a PDF that is hidden for a minute is closed, and reopens at the same position", async () => {
  const { container, scroller, topOf, drawn } = await showPdf(50)
  scroller.scrollTop = scroller.scrollHeight / 2
  await drawn(26)
  const before = topOf(26)
  // Only `setTimeout` is faked, so animation frames still run. This has to happen before hiding,
  // which starts the unload timer of 60,000 ms.
  vi.useFakeTimers({ toFake: ["setTimeout"] })
  container.hidden = true
  await nextFrame().then(nextFrame)
  vi.advanceTimersByTime(60_000)
  // Real timers must be back before the waiting below, which depends on them.
  vi.useRealTimers()
  // After the PDF is closed, an image takes the place of the canvas.
  const still = await vi.waitUntil(() => pageElement(26)?.querySelector("img"), LOADED)
  await expect.poll(() => document.querySelectorAll("canvas").length).toBe(0)

  container.hidden = false
  expect(topOf(26)).toBe(before)
  // The image leaves once the page is drawn again. The canvas must then have the same pixel width
  // and position, so the swap can't be seen.
  while (still.isConnected) await nextFrame()
  expect([topOf(26), canvasOf(26)?.width]).toEqual([before, still.naturalWidth])
})

test("a page is drawn at exactly the pixels it occupies, so that thin strokes stay sharp", async () => {
  const { container } = await showPdf(1)
  // The space beside the page is constant, so each container width gives an exact page width. The
  // picture must have two pixels per CSS pixel in both directions.
  const margin = 400 - pageElement(1)!.clientWidth
  for (const width of [401, 402, 403]) {
    container.style.width = `${width}px`
    await expect.poll(() => pageElement(1)!.clientWidth).toBe(width - margin)
    const { clientWidth, clientHeight } = pageElement(1)!
    const sizeOfPicture = () => [canvasOf(1)?.width, canvasOf(1)?.height]
    await expect.poll(sizeOfPicture, LOADED).toEqual([2 * clientWidth, 2 * clientHeight])
  }
})

test("zooming keeps the point under the pointer in place, and canvases within their size limit", async () => {
  const { container, scroller, drawn } = await showPdf(5, { page: 2 })
  const [clientX, clientY] = [200, 300]
  // The pointer's position as shares of the page's width and height, which zooming should not
  // change.
  function pointed() {
    const { left, top, width, height } = pageElement(2)!.getBoundingClientRect()
    return [(clientX - left) / width, (clientY - top) / height]
  }
  const turn = (ctrlKey: boolean) =>
    scroller.dispatchEvent(
      new WheelEvent("wheel", { deltaY: -5000, ctrlKey, clientX, clientY, bubbles: true, cancelable: true })
    )
  const before = pointed()
  const { clientWidth } = pageElement(2)!
  // `dispatchEvent` returns false if the event was cancelled. A plain wheel turn is left to the
  // browser for scrolling; one with Ctrl is taken over as zoom.
  expect([turn(false), turn(true)]).toEqual([true, false])
  // The turn asks for a factor of exp(5000 × 0.0025), far above the limit, so the zoom stops at
  // 400 percent: four times the width.
  expect(pageElement(2)?.clientWidth).toBe(4 * clientWidth)
  // A precision of 1.7 allows a difference of about 0.01, or one percent of the page.
  expect(pointed()).toEqual(before.map((share) => expect.closeTo(share, 1.7)))
  await drawn(2)

  container.style.width = "1200px"
  await expect.poll(() => canvasOf(2)?.width, LOADED).toBeGreaterThan(3000)
  expect(canvasOf(2)!.width * canvasOf(2)!.height).toBeLessThanOrEqual(16_000_000)
})

test("a box is marked only in its own PDF and once its page is drawn, and a double click returns the point", async () => {
  const { props, set, container, scroller, onReverseSearch } = await showPdf(50)
  const box = { page: 30, x: 72, y: 122, width: 80, height: 40 }
  const mark = () => container.querySelector('[data-slot="mark"]')?.getBoundingClientRect()
  // The address matches neither the prop nor the open PDF, so nothing may scroll or be marked.
  set({ target: { ...box, at: 1, url: "blob:another" } })
  await nextFrame()
  expect([scroller.scrollTop, mark()]).toEqual([0, undefined])

  const url = addressOf(chinesePdf(40))
  // The target arrives before its PDF and has to wait until that PDF is open.
  set({ target: { ...box, at: 2, url } })
  set({ url, job: "j2" })
  while (!mark()) await nextFrame()
  expect(pageElement(30)?.textContent).toBe("中文")
  // Measured at once, because the mark disappears when its animation ends.
  const marked = mark()!
  const word = page.getByRole("group", { name: "第 30 页" }).getByText("中文")
  await word.dblClick()
  const { x, y, width, height } = word.element().getBoundingClientRect()
  expect(
    Math.hypot(marked.x + marked.width / 2 - x - width / 2, marked.y + marked.height / 2 - y - height / 2)
  ).toBeLessThan(8)
  // The box runs from x 72 to 152, so its middle is 112. Its `y` is the lower edge: 122 less half
  // of 40 gives 102, within the tolerance of about 10 around 106.
  const point = { page: 30, x: expect.closeTo(112, -1), y: expect.closeTo(106, -1.3) }
  expect(onReverseSearch).toHaveBeenCalledExactlyOnceWith(point, props.job)
  // The double click selected the word, and the view must clear that selection.
  expect(getSelection()?.toString()).toBe("")
})

test("Enter jumps to the source of the visible text, even if the rest of the page is empty", async () => {
  const { container, onReverseSearch } = await showPdf(1)
  const [word, sheet] = [page.getByText("中文").element(), pageElement(1)!].map((one) => one.getBoundingClientRect())
  container.querySelector<HTMLElement>('[data-slot="pdf-scroller"]')!.focus()
  await userEvent.keyboard("{Enter}")
  // Converts pixels to PDF units, with 595 as the page width: 100 pixels down on a page 400 pixels
  // wide is 148.75.
  const y = ((word!.bottom - sheet!.top) / sheet!.width) * 595
  expect(onReverseSearch).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ page: 1, y: expect.closeTo(y, -1) }),
    "j1"
  )
})
