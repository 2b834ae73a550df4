// A platform in memory, for all tests that need one.

import type { Component, JSX, ParentProps } from "solid-js"
import { render } from "solid-js/web"
import { onTestFinished } from "vitest"
import { applyDraftChange } from "#common/page-store/draft-change.ts"
import { applyStoreChange, type StoreChanged } from "#common/page-store/store-change.ts"
import { DRAFT_STORAGE } from "#common/page-store/store-name.ts"
import type { Locale } from "#renderer/kit/language/texts.ts"
import { CommandProvider } from "#renderer/platform/command/command.ts"
import { LanguageProvider } from "#renderer/platform/language/language.tsx"
import { loadLocaleDict } from "#renderer/platform/language/locale.ts"
import { type Platform, PlatformProvider } from "#renderer/platform/platform.ts"
import { SettingsProvider, useSettings } from "#renderer/platform/settings/settings.ts"
import { createDraftStore } from "#renderer/platform/storage/draft-store.ts"
import { memoizeStores, type NamedStore } from "#renderer/platform/storage/named-store.ts"

/** Storage that outlasts a page. Platforms with the same disk are two windows, or one before and after a restart. */
export const createDisk = () => ({
  /** The keys consist of the store's name, ":" and the item's key. */
  items: new Map<string, string>(),
  drafts: new Map<string, string>(),
  blobs: new Map<string, Blob>(),
  listeners: new Set<(change: StoreChanged, writer: object) => void>()
})

/**
 * The overrides come last and replace whole members, so a test that passes `storage` gets nothing
 * of the one in memory. Without a `disk`, each call makes a new one, and two platforms share
 * nothing.
 */
export function createTestPlatform(overrides: Partial<Platform> = {}, disk = createDisk()): Platform {
  // Only the identity of this object matters. It marks the draft changes of this platform, so that
  // `listenTo` can keep them from its own subscribers.
  const drafts = {}
  return {
    platform: "desktop",
    os: "linux",
    version: "1.0.0",
    windowID: "window-1",
    storage: memoizeStores((name) => createMemoryStore(name, disk)),
    draftStore: createDraftStore({
      get: async (key) => disk.drafts.get(key) ?? null,
      set: async (key, text) => void disk.drafts.set(key, text),
      // Only `change` tells the listeners. `set` and `remove` alter the disk without an
      // announcement.
      async change(key, change) {
        // There is no `await` between reading and writing, so two changes of the same draft can't
        // overwrite each other.
        const value = applyDraftChange(disk.drafts.get(key) ?? null, change)
        disk.drafts.set(key, value)
        for (const listener of disk.listeners)
          queueMicrotask(() => listener({ store: DRAFT_STORAGE, key, value }, drafts))
        return value
      },
      subscribe: (key, tell) => listenTo(disk, { store: DRAFT_STORAGE, key, reader: drafts }, tell),
      remove: async (key) => void disk.drafts.delete(key),
      getBlob: async (id) => disk.blobs.get(id) ?? null,
      async putBlob(blob) {
        // The ID is made from the content: the 32 bytes of the hash become eight numbers, written
        // one after another. Storing the same bytes twice gives the same ID and one entry.
        const id = new Uint32Array(await crypto.subtle.digest("SHA-256", await blob.arrayBuffer())).join("")
        disk.blobs.set(id, blob)
        return id
      }
    }),
    fetch: (input, init) => fetch(input, init),
    openExternal() {},
    notify: async () => {},
    restart: async () => {},
    reload() {},
    getDefaultServer: async () => null,
    setDefaultServer: async () => {},
    ...overrides
  }
}

export interface MountOptions {
  platform?: Platform
  /** The default is Chinese. */
  locale?: Locale
  /** Uses the classic design. */
  classic?: boolean
  /** Additional providers around the view. */
  wrapper?: Component<ParentProps>
}

/** Renders the view with platform, language, settings and commands until the test ends. */
export async function mount(view: () => JSX.Element, options: MountOptions = {}) {
  const { platform = createTestPlatform(), locale = "zh", classic = false, wrapper: Wrapper = Unwrapped } = options
  await loadLocaleDict(locale)
  const container = document.body.appendChild(document.createElement("div"))
  // Settled when the view has run, which may be later than `render` returns if a provider holds
  // its children back. If the wrapper never renders its children, `mount` doesn't resolve.
  const made = Promise.withResolvers<void>()
  const View = () => {
    try {
      return view()
    } catch (error) {
      // Passes the error to the caller of `mount`. The `resolve` in `finally` has no effect after
      // this, because a promise settles only once.
      made.reject(error)
    } finally {
      made.resolve()
    }
  }
  // The wrapper is inside all other providers, so it can use the platform, the language, the
  // settings and the commands. `ClassicDesign` needs the settings, and stands before the view so
  // that the design is set when the view is created.
  const dispose = render(
    () => (
      <PlatformProvider value={platform}>
        <LanguageProvider locale={locale}>
          <SettingsProvider classicLayout={classic}>
            {classic && <ClassicDesign />}
            <CommandProvider>
              <Wrapper>
                <View />
              </Wrapper>
            </CommandProvider>
          </SettingsProvider>
        </LanguageProvider>
      </PlatformProvider>
    ),
    container
  )
  const unmount = () => {
    dispose()
    container.remove()
  }
  // Registered before the wait, so that a view that throws is removed too. A test may also call
  // `unmount` earlier itself.
  onTestFinished(unmount)
  await made.promise
  return { platform, container, unmount }
}

/** Like `mount`, for code without markup. Returns the result of `create` as `value`. */
export async function mountValue<T>(create: () => T, options?: MountOptions) {
  // Assigned while the view runs. `mount` resolves only after that, and rejects if `create`
  // throws, so the value is set whenever this function returns.
  let value!: T
  const mounted = await mount(() => void (value = create()), options)
  return { ...mounted, value }
}

function ClassicDesign() {
  useSettings().general.setNewLayoutDesigns(false)
  return null
}

const Unwrapped = (props: ParentProps) => <>{props.children}</>

function createMemoryStore(name: string, disk: ReturnType<typeof createDisk>): NamedStore {
  const read = (key: string) => disk.items.get(`${name}:${key}`) ?? null
  // A null deletes the item, any other text replaces it. For the store "a" and the key "k", the
  // disk's key is "a:k", while the listeners get the store and the key separately.
  function write<Value extends string | null>(key: string, value: Value) {
    if (value === null) disk.items.delete(`${name}:${key}`)
    else disk.items.set(`${name}:${key}`, value)
    // The listeners run in microtasks, after the write is complete. `store` is passed as the
    // writer, so that this store's own subscribers can be left out.
    for (const listener of disk.listeners) queueMicrotask(() => listener({ store: name, key, value }, store))
    return value
  }
  const store: NamedStore = {
    getItem: async (key) => read(key),
    setItem: async (key, text) => void write(key, text),
    removeItem: async (key) => void write(key, null),
    async clear() {
      // The keys are collected before the first deletion. Each item is deleted by `write`, so
      // subscribers in other windows hear of each one. The prefix is cut off first, because
      // `write` adds it again: "a:k" becomes "k".
      const keys = [...disk.items.keys()].filter((item) => item.startsWith(`${name}:`))
      for (const key of keys) write(key.slice(name.length + 1), null)
    },
    changeItem: async (key, change) => write(key, applyStoreChange(read(key), change)),
    subscribe: (key, tell) => listenTo(disk, { store: name, key, reader: store }, tell)
  }
  return store
}

/**
 * Tells about changes of one key in one store, but not those made by `reader` itself, as a window
 * knows its own writes. The text is null after a deletion. The result ends the subscription.
 */
function listenTo(
  disk: ReturnType<typeof createDisk>,
  { store, key, reader }: { store: string; key: string; reader: object },
  tell: (text: string | null) => void
) {
  const listener = (change: StoreChanged, writer: object) => {
    if (writer !== reader && change.store === store && change.key === key) tell(change.value)
  }
  disk.listeners.add(listener)
  return () => void disk.listeners.delete(listener)
}
