/*
 * Tests the storage of the desktop app on real files in scratch folders: account changes,
 * encrypted passwords, damaged and unwritable files, clean-up, import and drafts. The tests of
 * accounts and passwords go through `open`, which builds a whole storage with a simulated server
 * and key store, while the others call the file functions directly. Many tests close a store and
 * open it again, because loading, conversion and purging happen on opening. Open stores and
 * trouble listeners are shared by the whole module, so they are reset after each test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { createDesktopDraftStore } from "#desktop/shell/storage/drafts.ts"
import { createStorage } from "#desktop/shell/storage/storage.ts"
import { cleanupStoreFiles } from "#desktop/shell/storage/store/clean-up.ts"
import { migrateTauriSettings } from "#desktop/shell/storage/store/migration.ts"
import type { KeyStore } from "#desktop/shell/storage/store/sealed.ts"
import { closeStores, getStore, SETTINGS_STORE } from "#desktop/shell/storage/store/store.ts"
import { storageTrouble } from "#desktop/shell/storage/trouble.ts"
import { scratchFolder } from "#test/scratch.ts"

// Fake timers, listeners and open stores would otherwise reach into the next test.
afterEach(() => {
  vi.useRealTimers()
  storageTrouble.removeAllListeners()
  closeStores()
})

/**
 * The address ends with a slash here and without one further down, where it must still lead to the
 * same account.
 */
const ada = { backend: "https://b.test/", userID: "ada" }
const ben = { backend: "https://b.test", userID: "ben" }
/**
 * Reversing the bytes is enough to make a password unreadable in the file, and reversing them
 * again restores it. `decrypt` changes the buffer it is given.
 */
const keyStore: KeyStore = {
  isAvailable: async () => true,
  encrypt: async (plain) => Buffer.from(plain).reverse(),
  decrypt: async (sealed) => sealed.reverse().toString()
}
/**
 * An `apply` step that succeeds without doing anything.
 */
async function saved() {}

/**
 * Opens a storage with one window and records the server's stops and starts in `steps`. Without
 * `accounts`, everything lies directly in the user data folder and `changeAccount` throws.
 */
function open(userDataPath: string, options: { accounts?: boolean; keyStore?: KeyStore } = {}) {
  const steps: string[] = []
  const accounts = {
    stop: async () => void steps.push("stop"),
    start: async (account: { userID: string } | null) => void steps.push(`start ${account?.userID ?? "signed out"}`)
  }
  const storage = createStorage({
    userDataPath,
    keyStore: options.keyStore ?? keyStore,
    windowIds: () => ["w"],
    ...(options.accounts && { accounts })
  })
  // Also runs after a failed assertion. Tests that close the storage themselves close it twice.
  onTestFinished(storage.close)
  // A function, because the window id changes with the account.
  const tabs = () => storeName("window", storage.windowId("w"))
  return { storage, steps, tabs, folder: storage.directory, stores: storage.stores }
}

test("data from before the first sign-in belongs to the first account that signs in, even after a failed attempt, and to no other one", async () => {
  const userData = scratchFolder({ "agent-accounts/signed-out/data/kestrune/kestrune.db": "对话" })
  // Written without accounts, so the data lies in the user data folder, and the second `open` has
  // to take it over.
  const plain = open(userData)
  await plain.stores.set(plain.folder, plain.tabs(), "tabs", "[1]")
  plain.storage.drafts().set("d", '"草稿"')
  await plain.storage.close()

  const { storage, stores, folder, tabs, steps } = open(userData, { accounts: true })
  // `folder`, `tabs` and `drafts` are evaluated at each call, so this reads from whichever account
  // is current.
  const seen = async () => [await stores.get(folder, tabs(), "tabs"), storage.drafts().get("d")]
  const token = storage.token()
  // The signed-out folder has already been moved when `apply` fails, so it has to be moved back,
  // and the previous server started again.
  await expect(storage.changeAccount(ben, () => Promise.reject(new Error("no session")))).rejects.toThrow("no session")
  expect(steps).toEqual(["stop", "start signed out"])
  // A switch renews the token before it moves anything, so even a failed one invalidates the old
  // token.
  expect(() => storage.requireContext(token)).toThrow("Account storage context expired")
  expect(await seen()).toEqual(["[1]", '"草稿"'])

  await storage.changeAccount(ada, saved)
  expect(await seen()).toEqual(["[1]", '"草稿"'])
  // The agent's database moves along with the stores and drafts.
  expect(readFileSync(accountStorage(userData, ada).environment.KESTRUNE_DB, "utf8")).toBe("对话")
  // Signed out, nothing is left, because the folder was moved and not copied. Ben gets nothing,
  // because his is no longer the first sign-in.
  for (const other of [null, ben]) {
    await storage.changeAccount(other, saved)
    expect(await seen()).toEqual([null, null])
  }
  await storage.changeAccount({ ...ada, backend: "https://b.test" }, saved)
  expect(await seen()).toEqual(["[1]", '"草稿"'])
})

test("account changes run one after another, keep the last draft, and end with the app", async () => {
  const { storage, steps } = open(scratchFolder(), { accounts: true })
  await storage.changeAccount(ada, saved)
  storage.drafts().set("d", "1")
  // Forgets the steps of the first sign-in.
  steps.length = 0
  const apply = async () => void steps.push("apply")
  // Both are requested at once, and the second must wait for the first. The draft may still be
  // pending when Ada's store is closed, and it has to be there when she returns.
  await Promise.all([storage.changeAccount(ben, apply), storage.changeAccount(ada, apply)])
  expect(steps).toEqual(["stop", "apply", "start ben", "stop", "apply", "start ada"])
  expect(storage.drafts().get("d")).toBe("1")

  await expect(storage.changeAccount({ ...ada, userID: " " }, saved)).rejects.toThrow("Account identity is incomplete")
  await storage.close()
  await expect(storage.changeAccount(ben, saved)).rejects.toThrow("The app is quitting")
})

test("passwords of servers are stored encrypted, and are kept through concurrent changes and a locked key store", async () => {
  const server = (url: string) => ({ type: "http", http: { url, password: `密-${url}` } })
  const base = JSON.stringify({ list: [server("old")] })
  // The file starts with a readable password, which the first change has to encrypt as well.
  const userData = scratchFolder({ [GLOBAL_STORAGE]: JSON.stringify({ server: base }) })
  // Each call starts from the same `base`, so the additions survive only if they are merged into
  // the newest value. The result is old, a, b, c.
  const add = ({ stores, folder }: ReturnType<typeof open>, url: string) =>
    stores.change(folder, GLOBAL_STORAGE, "server", {
      base,
      next: JSON.stringify({ list: [server("old"), server(url)] })
    })

  const first = open(userData)
  await Promise.all([add(first, "a"), add(first, "b")])
  // With this key store no password can be decrypted, yet the change must neither fail nor drop
  // the encrypted ones.
  await add(open(userData, { keyStore: { ...keyStore, decrypt: () => Promise.reject(new Error("locked")) } }), "c")
  expect(readFileSync(join(userData, GLOBAL_STORAGE), "utf8")).not.toContain("密")
  // The mask leaves only the permission bits: the owner may read and write, and others may do
  // nothing.
  expect(statSync(join(userData, GLOBAL_STORAGE)).mode & 0o777).toBe(0o600)
  // Makes the next read come from the file.
  closeStores()
  expect(await first.stores.get(first.folder, GLOBAL_STORAGE, "server")).toBe(
    JSON.stringify({ list: ["old", "a", "b", "c"].map(server) })
  )
})

// The names stand for the app's own settings, a path out of the folder, and the draft file.
test.each(["kestrune.settings", "../default.dat", "drafts.sqlite"])("a page can't name the store %s", async (name) => {
  const { stores, folder } = open(scratchFolder())
  await expect(stores.set(folder, name, "k", "v")).rejects.toThrow("Invalid store name")
})

test("a truncated store keeps its complete entries, and the damaged file is kept and reported", () => {
  const folder = scratchFolder()
  // The key with a dot must stay one key and not become a path into nested objects.
  for (const key of ["a.b", "c", "d"]) getStore("s", folder).set(key, JSON.stringify({ key, text: "论文" }))
  closeStores()
  // The cut falls inside the value of `d`, the last entry, so the two before it are still
  // complete.
  const cut = readFileSync(join(folder, "s"), "utf8").slice(0, -15)
  writeFileSync(join(folder, "s"), cut)
  const kept: string[] = []
  // Reads the file inside the listener, which shows that the copy exists when it is reported.
  storageTrouble.on("damaged", (path) => kept.push(readFileSync(path, "utf8")))

  expect(getStore("s", folder).keys()).toEqual(["a.b", "c"])
  expect(kept).toEqual([cut])
  // The store's own file is valid JSON again, without the lost entry.
  expect(Object.keys(JSON.parse(readFileSync(join(folder, "s"), "utf8")))).toEqual(["a.b", "c"])
})

test("a failed write loses nothing, is reported once, and is repeated", () => {
  vi.useFakeTimers()
  const folder = scratchFolder({ s: '{"a":1}' })
  const told = vi.fn()
  storageTrouble.on("unwritable", told)
  // A folder in the place of the temporary file makes the writes fail.
  mkdirSync(join(folder, "s.tmp"))
  getStore("s", folder).set("b", 2)
  // Long enough for repeated attempts, of which only the first failure may be reported.
  vi.advanceTimersByTime(10_000)
  expect([readFileSync(join(folder, "s"), "utf8"), told.mock.calls.length]).toEqual(['{"a":1}', 1])

  rmSync(join(folder, "s.tmp"), { recursive: true })
  vi.advanceTimersByTime(10_000)
  expect(JSON.parse(readFileSync(join(folder, "s"), "utf8"))).toEqual({ a: 1, b: 2 })
})

test("only the files of empty stores are deleted", () => {
  // Each file is named after its own content, so the list of names shows which contents were kept.
  // Blank text and `{ }` count as empty, but `[]` doesn't.
  const [blank, empty, list, full] = [" \n", "{ }", "[]", '{"a":1}'].map((text) => ({
    [storeName("session", text)]: text
  }))
  const folder = scratchFolder({ ...blank, ...empty, ...list, ...full, "notes.dat": "{}" })
  cleanupStoreFiles(folder)
  expect(readdirSync(folder).sort()).toEqual(Object.keys({ ...list, ...full, "notes.dat": "" }).sort())
  // Deleting the last entry removes the file too, which leaves the list and `notes.dat`.
  getStore(storeName("session", '{"a":1}'), folder).delete("a")
  expect(readdirSync(folder)).toHaveLength(2)
})

test("the settings of the earlier desktop shell are imported once, and don't replace existing ones", () => {
  const earlier = scratchFolder({
    "kestrune.settings.dat": '{"a":1}',
    "bad.dat": "{",
    [GLOBAL_STORAGE]: '{"k":"old","l":2}'
  })
  const userData = scratchFolder({ [GLOBAL_STORAGE]: '{"k":"new"}' })
  migrateTauriSettings(userData, earlier)
  const global = getStore(GLOBAL_STORAGE, userData)
  // The existing `k` wins, `l` is added, and the unreadable `bad.dat` doesn't stop the import.
  expect([global.get("k"), global.get("l"), getStore(SETTINGS_STORE, userData).get("a")]).toEqual(["new", 2, 1])
  // If the import ran a second time, it would bring `l` back.
  global.delete("l")
  migrateTauriSettings(userData, earlier)
  expect(global.keys()).toEqual(["k"])
})

// `null` is valid JSON that refers to nothing, so the purge goes ahead. Text that isn't JSON might
// refer to the attachment, so it stays.
test.each([
  ["null", false],
  ["not JSON", true]
])("beside a draft that is %s, an unused attachment is kept: %s", (other, isKept) => {
  const file = join(scratchFolder(), "drafts.sqlite")
  const first = createDesktopDraftStore(file)
  // An attachment without bytes must come back as an empty array and not as a missing one.
  const used = first.putBlob(new Uint8Array())
  const unused = first.putBlob(Uint8Array.of(1))
  first.set("a", JSON.stringify({ parts: [{ blob: { id: used } }] }))
  first.set("b", other)
  // Unused attachments are removed on opening, so the store has to be closed and opened again.
  first.close()

  const second = createDesktopDraftStore(file)
  expect([second.getBlob(used), second.getBlob(unused) !== null]).toEqual([new Uint8Array(), isKept])
  second.set("b", null)
  expect(second.get("b")).toBeNull()
  second.close()
})

test("texts of further windows from an earlier version are added to their conversation, with their images", () => {
  const file = join(scratchFolder(), "drafts.sqlite")
  const earlier = createDesktopDraftStore(file)
  const picture = { type: "image", blob: { id: earlier.putBlob(Uint8Array.of(1)) } }
  const record = { prompt: [{ type: "text", content: "左边写的" }], mode: "normal" }
  earlier.set("s:prompt", JSON.stringify(record))
  const recalled = { prompt: [{ type: "text", content: "旧的" }], replaced: { prompt: [picture], comments: [] } }
  const beside = { 右: { prompt: [{ type: "text", content: "右边写的" }] }, 下: recalled }
  earlier.set("s:prompt@", JSON.stringify(beside))
  earlier.close()

  // The first start converts the texts, and the second must not add them again.
  for (const start of [1, 2]) {
    const drafts = createDesktopDraftStore(file)
    // For each window, the replaced text comes before its current one.
    const displaced = [beside["右"].prompt, [picture], recalled.prompt]
    expect([start, JSON.parse(drafts.get("s:prompt") ?? "")]).toEqual([start, { ...record, displaced }])
    // The image is kept because the joined draft now refers to it.
    expect([drafts.get("s:prompt@"), drafts.getBlob(picture.blob.id)]).toEqual([null, Uint8Array.of(1)])
    drafts.close()
  }
})

test("an invalid draft file is renamed, and drafts work again", () => {
  // Longer than an SQLite header, but without its signature.
  const file = join(scratchFolder({ "drafts.sqlite": "x".repeat(5000) }), "drafts.sqlite")
  const kept: boolean[] = []
  storageTrouble.on("damaged", (path) => kept.push(existsSync(path)))
  const drafts = createDesktopDraftStore(file)
  expect([drafts.get("a"), kept]).toEqual([null, [true]])
  drafts.close()
})
