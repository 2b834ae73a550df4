/*
 * Checks how persisted state is read, written and merged between windows. The platforms of a test
 * share one simulated disk, so each call of `openWindow` acts as a further window on the same
 * data. Time is faked and moves only through `pass`, which lets a test look at the moment between
 * a request and its reply; the last test switches back to real time. Slow or failing storage is
 * imitated by replacing methods of the store that `openWindow` returns.
 */
import { createRoot } from "solid-js"
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest"
import { STORAGE_EXPIRED } from "#common/bridge/bridge.ts"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { persisted, removePersisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import { draftPromptTarget, Persist, type PersistTarget } from "#renderer/platform/storage/target.ts"
import { createDisk, createTestPlatform, mount } from "#renderer/test/platform.tsx"

const TARGET = Persist.global("notes", ["notes.v1", "notes.v0"])
const ITEM = `${GLOBAL_STORAGE}:notes`
const DEFAULTS = { list: [] as { id: string }[], view: { width: 300, open: true } }
/**
 * Spreading the defaults first keeps `list` before `view`. The tests compare stored text exactly,
 * so the order of the members matters.
 */
const listOf = (...ids: string[]) => JSON.stringify({ ...DEFAULTS, list: ids.map((id) => ({ id })) })
/**
 * Promises settle along the way, so `pass(0)` lets finished calls take effect without moving the
 * clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

let disk = createDisk()
beforeEach(() => {
  disk = createDisk()
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

function openWindow(overrides?: Partial<Platform>) {
  const platform = createTestPlatform(overrides, disk)
  // The root gives each binding its own owner, and `dispose` imitates a component that goes away
  // while the window stays.
  const bind = (target: PersistTarget = TARGET) =>
    createRoot((dispose) => {
      const [state, update, ready] = persisted(target, DEFAULTS, platform)
      const add = (id: string) => update((draft) => draft.list.push({ id }))
      return { state, update, ready, dispose, add, ids: () => state.list.map((item) => item.id) }
    })
  return { platform, bind, store: platform.storage(GLOBAL_STORAGE) }
}

interface StoredPrompt {
  prompt: { content: string; blob?: object }[]
  /**
   * Prompts that a conflicting change has pushed out, each with its full list of parts.
   */
  displaced?: { content: string }[][]
}

const promptOf = (content: string, rest: object = {}) => JSON.stringify({ prompt: [{ content }], ...rest })

function openPrompt(platform = createTestPlatform({}, disk)) {
  const defaults: StoredPrompt = { prompt: [{ content: "" }] }
  const [state, update, ready] = createRoot(() => persisted(draftPromptTarget("1"), defaults, platform))
  const type = (content: string) => update(({ prompt }) => (prompt[0] = { content }))
  return { state, ready, type, text: () => state.prompt[0]?.content }
}

/** Delays the call by `before` ms, and its result by another `after` ms. */
const slowly =
  <Values extends unknown[], Answer>(
    call: (...values: Values) => Promise<Answer>,
    before: () => number,
    after = () => 0
  ) =>
  async (...values: Values) => {
    await new Promise((resolve) => setTimeout(resolve, before()))
    const answer = await call(...values)
    // By now the call has taken effect, but the caller doesn't know it yet. This is how a reply
    // comes to arrive after newer changes.
    await new Promise((resolve) => setTimeout(resolve, after()))
    return answer
  }

describe("the first read", () => {
  test.each([
    ['{"view":{"width":1},"more":2}', { list: [], view: { width: 1, open: true }, more: 2 }],
    ['{"list":5,"view":"x"}', DEFAULTS],
    ['{"list":null,"view":null}', DEFAULTS],
    ['{"view":{"width":null,"open":"yes"}}', DEFAULTS],
    ["null", DEFAULTS],
    ['{"list":[{"id"', DEFAULTS]
  ])("completes %s with the defaults, and ignores older keys", async (text, expected) => {
    // The older key holds a usable list, yet "old" must not show up even where the current text is
    // broken. Members of the wrong type fall back to their defaults one by one, while the unknown
    // `more` is kept.
    disk.items.set(ITEM, text).set("default.dat:notes.v1", listOf("old"))
    const notes = openWindow().bind()
    await notes.ready.promise
    expect(notes.state).toEqual(expected)
  })

  test("moves and migrates the first usable value of an older key", async () => {
    // The text of `notes.v1` isn't valid JSON, so the search goes on to `notes.v0`, whose `["a"]`
    // is migrated to a list with the id "a".
    disk.items.set("default.dat:notes.v1", "{").set("default.dat:notes.v0", '["a"]')
    openWindow().bind({ ...TARGET, migrate: (old) => (Array.isArray(old) ? { list: old.map((id) => ({ id })) } : old) })
    await pass(0)
    // Comparing the whole disk also shows that both older keys are gone, including the one that
    // couldn't be used.
    expect([...disk.items]).toEqual([[ITEM, listOf("a")]])
  })

  test("a directory has the same store for its slug and for every spelling of its path", () => {
    // The spellings differ in slashes, in the case of the drive letter and in a trailing
    // backslash; the slug is the Base64 form of the path.
    const stores = ["C:/论文", "c:\\论文\\", base64Encode("C:\\论文")].map(
      (path) => Persist.serverWorkspace("local", path, "x").storage
    )
    expect(new Set(stores).size).toBe(1)
    expect(Persist.serverWorkspace("http://lab", "C:/论文", "x").storage).not.toBe(stores[0])
  })

  test.each(["is slow", "fails once"])(
    "that %s loses neither the stored value nor earlier changes",
    async (trouble) => {
      disk.items.set(ITEM, listOf("a", "b", "c"))
      const { store, bind } = openWindow()
      if (trouble === "is slow") store.getItem = slowly(store.getItem, () => 3000)
      else vi.spyOn(store, "getItem").mockRejectedValueOnce(new Error("broken"))
      const notes = bind()
      notes.add("d")
      await pass(500)
      // After 500 ms the slow read is still running, so the state isn't ready. A failed read does
      // make it ready, but the stored list must not be overwritten with just "d" in either case.
      expect([notes.ids(), notes.ready(), disk.items.get(ITEM)]).toEqual([
        ["d"],
        trouble !== "is slow",
        listOf("a", "b", "c")
      ])
      // The change outlives its owner: "d" is still merged after a, b and c once the stored list
      // has been read.
      notes.dispose()
      await pass(3000)
      expect(disk.items.get(ITEM)).toBe(listOf("a", "b", "c", "d"))
    }
  )

  test("of a prompt keeps both the stored text and what was typed meanwhile", async () => {
    disk.drafts.set(`${GLOBAL_STORAGE}:draft:1:prompt`, promptOf("写好的", { model: "m" }))
    const draft = openPrompt()
    // Typed before the read has finished. The new text takes the prompt, the stored one moves to
    // `displaced`, and `model` is kept.
    draft.type("刚敲的")
    await pass(0)
    const expected = promptOf("刚敲的", { model: "m", displaced: [[{ content: "写好的" }]] })
    expect([draft.text(), JSON.parse([...disk.drafts.values()].join())]).toEqual(["刚敲的", JSON.parse(expected)])
  })

  test("of a prompt doesn't wait for its images, which may be slow or fail at first", async () => {
    const platform = createTestPlatform({}, disk)
    const blob = await platform.draftStore.putBlob(new Blob(["图"]))
    const prompt = [{ content: "看图" }, { content: "", blob: { id: blob.id } }]
    disk.drafts.set(`${GLOBAL_STORAGE}:draft:1:prompt`, JSON.stringify({ prompt }))
    const { openBlobs } = platform.draftStore
    platform.draftStore.openBlobs = slowly(openBlobs, () => 8000)
    // The spy wraps the slowed method: the first call fails at once, and later ones take 8 s. The
    // 10 s below leave room for the repeated call.
    vi.spyOn(platform.draftStore, "openBlobs").mockRejectedValueOnce(new Error("busy"))
    const draft = openPrompt(platform)
    await pass(0)
    expect([draft.ready(), draft.text()]).toEqual([true, "看图"])
    // Changes the text while the image is still loading. Its URL must then reach the second part
    // without undoing this change.
    draft.type("看图，再改")
    await pass(10_000)
    expect(draft.state.prompt[1]?.blob).toEqual(blob)
  })
})

describe("writes", () => {
  test("are batched, and sent at once when the page or the reactive owner goes away", async () => {
    const { store, bind } = openWindow()
    const write = vi.spyOn(store, "changeItem")
    const notes = bind()
    await pass(1000)
    // Three changes within one batch lead to a single write.
    for (const id of "abc") notes.add(id)
    await pass(100)
    expect(write).toHaveBeenCalledTimes(1)
    notes.add("d")
    window.dispatchEvent(new Event("beforeunload"))
    expect(write).toHaveBeenCalledTimes(2)
    // A page can still change its state between the two events, so `pagehide` has to send what
    // came after `beforeunload`.
    notes.add("e")
    window.dispatchEvent(new Event("pagehide"))
    // Checked without awaiting anything, because a closing page gets no further turn: the write
    // must reach the disk synchronously.
    expect(disk.items.get(ITEM)).toBe(listOf(..."abcde"))
    await pass(100)
    notes.add("f")
    notes.dispose()
    expect(disk.items.get(ITEM)).toBe(listOf(..."abcdef"))
  })

  test("that are still running are visible to the next reader in the page", async () => {
    const { store, bind } = openWindow()
    store.changeItem = slowly(store.changeItem, () => 1000)
    const first = bind()
    await pass(0)
    first.add("a")
    first.dispose()
    // The write takes another second to reach the disk, so the "a" that this reader sees must come
    // from the page itself.
    const second = bind()
    await pass(0)
    expect([second.ready(), second.ids()]).toEqual([true, ["a"]])
  })

  test("to a full disk are repeated, then reported with a retry button, until they succeed", async () => {
    const { platform, store, bind } = openWindow()
    await mount(() => null, { platform })
    onTestFinished(() => toasts().forEach((toast) => dismissToast(toast.id)))
    const notes = bind()
    await pass(1000)
    const write = vi.spyOn(store, "changeItem").mockRejectedValue(new Error("ENOSPC"))
    notes.add("a")
    await pass(60_000)
    // One attempt and three repeats after 1, 2 and 4 s, which is over after 7 s. The rest of the
    // minute shows that no fifth attempt follows on its own.
    expect(write).toHaveBeenCalledTimes(4)
    const notice = toasts()[0]?.options()
    expect(notice?.title).toBe("无法保存草稿或设置")
    write.mockRestore()
    const retry = notice?.actions?.[0]?.onClick
    if (typeof retry === "function") retry()
    await pass(0)
    expect([disk.items.get(ITEM), toasts()]).toEqual([listOf("a"), []])
  })

  test("that fail because the account has changed reload the page", async () => {
    const reload = vi.fn()
    const { store, bind } = openWindow({ reload })
    vi.spyOn(store, "changeItem").mockRejectedValue(
      new Error(`Error invoking remote method: Error: ${STORAGE_EXPIRED}`)
    )
    bind().add("a")
    await pass(10_000)
    // An expired write isn't repeated, as a repeat within the 10 s would reload again.
    expect(reload).toHaveBeenCalledOnce()
  })

  test("that are still waiting don't restore a removed draft", async () => {
    const { platform, bind } = openWindow()
    const draft = bind(draftPromptTarget("1"))
    draft.add("a")
    await pass(100)
    // Still waiting in its batch when the draft is removed. Neither the removal nor the disposal,
    // which otherwise sends waiting changes, may write it.
    draft.add("b")
    removePersisted(draftPromptTarget("1"), platform)
    draft.dispose()
    await pass(1000)
    expect([...disk.drafts]).toEqual([])
  })
})

describe("several windows", () => {
  test.each([
    [true, ["a", "b"]],
    [false, ["a"]]
  ])("keep each other's changes (shown in the other: %s)", async (shared, shown) => {
    const x = openWindow().bind({ ...TARGET, shared })
    const y = openWindow().bind({ ...TARGET, shared })
    await pass(0)
    x.add("a")
    y.add("b")
    await pass(100)
    // Without sharing, `x` doesn't know of "b" when it writes this. The entry survives because the
    // change is merged into the stored record instead of replacing it.
    x.update((draft) => (draft.view.width = 1))
    await pass(100)
    expect(JSON.parse(disk.items.get(ITEM) ?? "")).toMatchObject({
      list: [{ id: "a" }, { id: "b" }],
      view: { width: 1 }
    })
    expect(x.ids()).toEqual(shown)
  })

  test.each([1, 5, 7])("converge in spite of late replies and failed writes (seed %i)", async (seed) => {
    // The same seed repeats the same run, so a failure can be reproduced. Seed 1 first becomes
    // 48271, and 48271 % 3 is 1, so the first step uses the second window.
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    const windows = [1, 2, 3].map(() => {
      const { store, bind } = openWindow()
      const { changeItem } = store
      const unreliable: typeof changeItem = async (key, change) => {
        // Thrown before the change is made, so a failed write leaves the disk as it was.
        if (random(6) === 0) throw new Error("busy")
        return changeItem(key, change)
      }
      store.changeItem = slowly(
        unreliable,
        () => 20,
        () => random(300)
      )
      store.getItem = slowly(
        store.getItem,
        () => 20,
        () => random(300)
      )
      return { ...bind(Persist.shared(TARGET)), own: [] as string[] }
    })
    for (let step = 0; step < 80; step++) {
      const page = windows[random(3)]!
      // `own` lists the ids that this window has added and not yet removed. If it is empty,
      // `shift` returns undefined and the step adds an id instead.
      const gone = random(3) === 0 && page.own.shift()
      if (gone) page.update((draft) => (draft.list = draft.list.filter((item) => item.id !== gone)))
      else page.add(page.own[page.own.push(`n${step}`) - 1]!)
      await pass(random(120))
    }
    // Long enough for late replies and repeated writes to finish.
    await pass(30_000)
    const stored: string[] = JSON.parse(disk.items.get(ITEM) ?? "").list.map((item: { id: string }) => item.id)
    // The order between windows depends on timing, so only the set of ids is compared here. The
    // loop below then demands the stored order in each window.
    expect(stored.toSorted()).toEqual(windows.flatMap((page) => page.own).sort())
    for (const page of windows) expect(page.ids()).toEqual(stored)
  })

  test("share one unsent text: once sent it disappears from all, and a text that was overwritten is kept", async () => {
    const left = openPrompt()
    const right = openPrompt()
    await pass(0)
    left.type("长长的一段")
    await pass(200)
    expect(right.text()).toBe("长长的一段")
    // The other text has arrived before, so this is a plain change and not a conflict, and nothing
    // is displaced.
    right.type("")
    await pass(200)
    expect([left.text(), JSON.parse([...disk.drafts.values()].join()).prompt]).toEqual(["", [{ content: "" }]])

    left.type("左")
    right.type("右")
    await pass(500)
    expect(left.state).toEqual(right.state)
    // Either text may win, so the pair is sorted before it is compared.
    expect([left.text(), left.state.displaced?.[0]?.[0]?.content].sort()).toEqual(["右", "左"])
  })

  test("add to a shared history without losing entries", async () => {
    // Nothing below moves a fake clock, so anything that waits for a timer needs the real one.
    vi.useRealTimers()
    const target = Persist.prompt(TARGET)
    const x = openWindow()
    const y = openWindow()
    const shown = x.bind(target)
    await Promise.all([shown.ready.promise, y.bind(target).ready.promise])
    const add = (platform: Platform, id: string) =>
      updateUnderLock(target, DEFAULTS, (draft) => draft.list.unshift({ id }), platform)
    // An update that changes nothing must not create a record.
    await updateUnderLock(target, DEFAULTS, () => {}, x.platform)
    expect(disk.drafts.size).toBe(0)
    // Started together in two windows, but run one after the other. As each puts its id in front,
    // the result is c, b, a.
    await Promise.all([add(x.platform, "a"), add(y.platform, "b"), add(x.platform, "c")])
    expect([shown.ids(), disk.drafts.get(ITEM)]).toEqual([["c", "b", "a"], listOf("c", "b", "a")])
  })
})
