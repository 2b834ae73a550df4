/*
 * Checks the behaviour of Solid itself, without any code of the app: transitions, disposal,
 * portals and lazy components. Each test changes state while something is still pending or being
 * rendered again, then looks at the final values or nodes.
 */
import {
  children,
  type Component,
  createEffect,
  createMemo,
  createRenderEffect,
  createResource,
  createRoot,
  createSignal,
  type JSX,
  lazy,
  onCleanup,
  startTransition,
  Suspense
} from "solid-js"
import { Portal, render } from "solid-js/web"
import { expect, onTestFinished, test } from "vitest"

test("a derived value is up to date after a transition, even if its reader was rendered twice during it", async () => {
  const [id, show] = createSignal("甲")
  const [draws, drawAgain] = createSignal(0)
  const page = createRoot((dispose) => {
    onTestFinished(dispose)
    // Solid supports transitions only after the first Suspense was created.
    Suspense({ children: undefined })
    const title = createMemo(() => `论文${id()}`)
    const rows = createMemo(() => {
      // `draws` is never negative. The comparison only makes this memo depend on it.
      if (draws() < 0 || id() !== "甲") return []
      const row = createMemo(title)
      return [row]
    })
    // Keeps the rows observed, as a rendered list would.
    createRenderEffect(rows)
    return { title, rows }
  })
  for (const next of ["乙", "甲"])
    await startTransition(() => {
      show(next)
      // Reading the rows here renders them once within the transition, and the next line makes
      // them render again.
      page.rows()
      drawAgain((count) => count + 1)
    })
  expect([page.title(), ...page.rows().map((row) => row())]).toEqual(["论文甲", "论文甲"])
})

test("a component that closes while the next page loads also disposes its effects", async () => {
  const loaded = Promise.withResolvers<void>()
  const [open, setOpen] = createSignal(true)
  const [turned, turn] = createSignal(false)
  const layers = new Set<object>()
  createRoot((dispose) => {
    onTestFinished(dispose)
    const menu = createMemo(() => {
      // Makes the menu depend on the signal, so the transition creates its effect anew.
      turned()
      if (!open()) return
      createEffect(() => {
        const layer = {}
        layers.add(layer)
        onCleanup(() => layers.delete(layer))
      })
    })
    const page = Suspense({
      get children() {
        // The resource does not load while `turned` is false. Once it is true, the pending promise
        // holds the transition open.
        const [text] = createResource(turned, () => loaded.promise)
        return createMemo(text) as unknown as JSX.Element
      }
    }) as unknown as () => unknown
    createRenderEffect(() => [menu(), page()])
  })
  expect(layers.size).toBe(1)
  const change = startTransition(() => turn(true))
  // The transition's callback starts in a microtask, so this lets it run before the menu closes.
  await Promise.resolve()
  setOpen(false)
  loaded.resolve()
  await change
  expect(layers.size).toBe(0)
})

test("a portal whose neighbour is still being loaded keeps its place", () => {
  const [hasSearch, showSearch] = createSignal(true)
  const [isLoaded, finishLoading] = createSignal(false)
  const area = document.createElement("div")
  // The content goes into a detached element. Only an empty text node marks the portal's place in
  // the page.
  const inTitlebar = (text: string) => Portal({ mount: document.createElement("div"), children: text })
  const search = inTitlebar("搜索")
  const state = inTitlebar("状态")
  const main = document.createElement("main")
  const page = () => children(() => [hasSearch() && search, state, isLoaded() ? main : ""]) as unknown as JSX.Element
  onTestFinished(render(page, area))
  showSearch(false)
  finishLoading(true)
  showSearch(true)
  // These are the markers of the two portals and `main`.
  expect(area.childNodes).toHaveLength(3)
})

test("a lazy component appears even if the first component that requested it was disposed meanwhile", async () => {
  const loaded = Promise.withResolvers<{ default: Component }>()
  const Diff = lazy(() => loaded.promise)
  const area = document.createElement("div")
  // The first request starts the loading, and its owner is disposed before the promise resolves.
  const leave = render(() => Diff({}), document.createElement("div"))
  onTestFinished(render(() => Diff({}), area))
  leave()
  loaded.resolve({ default: () => "第 3 行" })
  // A timeout runs after the pending promise callbacks, so the component has been rendered by
  // then.
  await new Promise((done) => setTimeout(done))
  expect(area.textContent).toBe("第 3 行")
})
