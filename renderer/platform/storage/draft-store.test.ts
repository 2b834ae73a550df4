/*
 * Checks the draft store on a driver that uses IndexedDB and session storage, under a random name
 * per test. A second call of `setUp` with the same name gives a store over the same data but with
 * its own memory, which plays another tab or a later start. Page events are dispatched by hand to
 * imitate a page that closes.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { createDraftDatabase } from "#renderer/platform/browser/draft-database.ts"
import { createLocalStores } from "#renderer/platform/browser/local-storage.ts"
import { createDraftStore, type DraftStore } from "#renderer/platform/storage/draft-store.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { draftPromptTarget } from "#renderer/platform/storage/target.ts"
import { createTestPlatform } from "#renderer/test/platform.tsx"

const IMAGE = `data:image/png;base64,${btoa("pixels")}`
const prompt = (image: object, text = "你好") => JSON.stringify({ parts: [{ text }, { type: "image", ...image }] })
const imageOf = (text: string | null) => JSON.parse(text ?? "").parts[1]
async function openedImage(store: DraftStore) {
  const image = imageOf(await store.getItem("k"))
  // `openBlobs` puts a new object into `image.blob`, so the member must be read after the wait.
  await store.openBlobs(image)
  return image.blob
}
const readable = (url: string) =>
  fetch(url).then(
    (response) => response.text(),
    () => false
  )

function setUp(name: string = crypto.randomUUID()) {
  const driver = createDraftDatabase(createLocalStores(() => sessionStorage)(name), name)
  onTestFinished(() => void indexedDB.deleteDatabase(name))
  return { name, driver, store: createDraftStore(driver) }
}

// Both forms end up alike: the store turns `dataUrl` into a blob whose id is the data URL, which
// is the second form.
test.each([{ dataUrl: IMAGE }, { blob: { id: IMAGE, url: IMAGE } }])(
  "an image is moved out of its record once, and can be read again (%#)",
  async (image) => {
    const { name, driver, store } = setUp()
    // Works although the store exists already, because it looks up `driver.putBlob` whenever it
    // moves an image.
    const put = vi.spyOn(driver, "putBlob")
    await store.setItem("k", prompt(image, "你"))
    await store.setItem("k", prompt(image))
    expect(put).toHaveBeenCalledOnce()
    expect(imageOf(await driver.get("k"))).toEqual({ type: "image", blob: { id: expect.stringMatching(/^\w{64}$/) } })
    // The new store has no object URLs yet, so it must read the bytes from the database.
    expect(await readable((await openedImage(setUp(name).store)).url)).toBe("pixels")
  }
)

test("a write that is delayed by its image doesn't overwrite a newer write or removal", async () => {
  const { store } = setUp()
  // The first write waits for its image, while the second has none and goes straight to the
  // driver. When the first resumes, its token is no longer the newest, so it sends nothing. A
  // removal deletes the token, to the same effect.
  await Promise.all([store.setItem("k", prompt({ dataUrl: IMAGE })), store.setItem("k", "{}")])
  await Promise.all([store.setItem("gone", prompt({ dataUrl: IMAGE })), store.removeItem("gone")])
  expect([await store.getItem("k"), await store.getItem("gone")]).toEqual(["{}", null])
})

test("a closing page stores its text synchronously, and the next write replaces it", async () => {
  const { name, store } = setUp()
  window.dispatchEvent(new Event("pagehide"))
  // Nothing is awaited before session storage is checked, so the text must arrive there during the
  // call itself.
  void store.setItem("k", '"最后"')
  window.dispatchEvent(new Event("pageshow"))
  expect(sessionStorage.getItem(`${name}:k`)).toBe('"最后"')
  const next = setUp(name).store
  const otherTab = setUp(name).store
  expect([await next.getItem("k"), await otherTab.getItem("k")]).toEqual(['"最后"', '"最后"'])
  await next.setItem("k", '"之后"')
  expect([await next.getItem("k"), await otherTab.getItem("k")]).toEqual(['"之后"', '"之后"'])
})

test("a closing page also stores a change that was still waiting to be written", async () => {
  const { name, store } = setUp()
  const platform = createTestPlatform({ draftStore: store })
  const [, update, ready] = createRoot(() => persisted(draftPromptTarget("1"), { text: "" }, platform))
  await ready.promise
  update((draft) => (draft.text = "最后"))
  for (const type of ["beforeunload", "pagehide", "pageshow"]) window.dispatchEvent(new Event(type))
  expect(sessionStorage.getItem(`${name}:${GLOBAL_STORAGE}:draft:1:prompt`)).toBe('{"text":"最后"}')
})

test("browser tabs merge their changes and are notified of them, and the last text of a closing tab is kept", async () => {
  const { name, store } = setUp()
  const other = setUp(name).store
  const heard = vi.fn()
  onTestFinished(other.subscribe("k", heard))
  const textOf = (content: string) => JSON.stringify({ prompt: [{ content }] })
  const base = textOf("")
  await store.changeItem("k", { base, next: textOf("左") })
  await expect.poll(() => heard.mock.lastCall).toEqual([textOf("左")])
  // The base is still the empty text, but the record already holds 左. The later 右 takes the
  // prompt, and 左 is kept in `displaced`.
  const joined = JSON.stringify({ prompt: [{ content: "右" }], displaced: [[{ content: "左" }]] })
  expect(await other.changeItem("k", { base, next: textOf("右") })).toBe(joined)
  expect(await store.getItem("k")).toBe(joined)

  window.dispatchEvent(new Event("pagehide"))
  void store.changeItem("k", { base: joined, next: textOf("最后") })
  window.dispatchEvent(new Event("pageshow"))
  // The base equals the last text of the closing tab, so nothing is displaced. If that text had
  // been lost, the record would still hold 右 and differ from the base.
  expect(await other.changeItem("k", { base: textOf("最后"), next: textOf("之后") })).toBe(textOf("之后"))
  expect(await store.getItem("k")).toBe(textOf("之后"))
})

test("the URL of an image can be read as long as it is retained", async () => {
  const { store } = setUp()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const blob = await store.putAddress(IMAGE)
  const release = store.retain([{ blob }])
  vi.runAllTimers()
  expect(await readable(blob.url)).toBe("pixels")
  // The first 60 s timer ended without effect because the URL had a holder. The release starts
  // another one, which revokes the URL.
  release()
  vi.runAllTimers()
  expect(await readable(blob.url)).toBe(false)
})

test("a later start deletes images without a record, and a prompt whose image is missing can still be read", async () => {
  const { name, store } = setUp()
  const kept = await store.putBlob(new Blob(["a"]))
  const dropped = await store.putBlob(new Blob(["b"]))
  await store.setItem("k", prompt({ blob: kept }))
  vi.setSystemTime(Date.now() + 2 * 86_400_000)
  onTestFinished(() => void vi.useRealTimers())
  const later = setUp(name).store
  expect(await readable((await openedImage(later)).url)).toBe("a")
  // The id isn't a data or object URL, so the store writes it without looking for its bytes.
  await later.setItem("k", prompt({ blob: dropped }))
  expect(await openedImage(later)).toEqual({ id: dropped.id, url: "" })
})
