// Keeps a state in sync with its stored text: the first read, batched writes, and changes by other windows.

import { batch, createSignal } from "solid-js"
import { unwrap } from "solid-js/store"
import { sameJSON } from "#common/json.ts"
import { applyDraftChange } from "#common/page-store/draft-change.ts"
import { applyStoreChange } from "#common/page-store/store-change.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { blobHolders, serializeDraft } from "#renderer/platform/storage/draft-store.ts"
import { createRetry } from "#renderer/platform/storage/failure.ts"
import { itemsOf, normalize, readStored } from "#renderer/platform/storage/read.ts"
import type { PersistTarget } from "#renderer/platform/storage/target.ts"

export type StoredState<T extends object> = ReturnType<typeof createStoredState<T>>
type Change<T> = (draft: T) => void

const JOIN_WRITES_MS = 100

/** `onUse` is called with whether the state still has holders, or something left to read or write. */
export function createStoredState<T extends object>(
  target: PersistTarget,
  initial: T,
  platform: Platform,
  onUse: (inUse: boolean) => void
) {
  const defaults = snapshot(initial)
  const [item] = itemsOf(target, platform)
  const [state, change] = createState(defaults)
  const [loaded, setLoaded] = createSignal(false)
  const readRetry = createRetry("read", target.key, platform)
  const writeRetry = createRetry("write", target.key, platform)
  const imageRetry = createRetry("read", target.key, platform)
  const [textOfState, applyChange] = target.draft
    ? [serializeDraft, applyDraftChange]
    : [JSON.stringify, applyStoreChange]
  const currentText = () => textOfState(unwrap(state))
  const textOrDefaults = (stored: string | null) => stored ?? JSON.stringify(defaults)

  /** The changes made before the first successful read. Nothing is written while this list exists. */
  let earlyChanges: Change<T>[] | undefined = []
  let typedEarly = false
  /** The stored text that this page's unsaved changes are based on, or null if nothing is stored. */
  let base: string | null = null
  let unsaved = false
  let writeTimer: ReturnType<typeof setTimeout> | undefined
  /** Only one write runs at a time, so that a later write can't overtake a failed one that it builds on. */
  let writing: { text: string; done: Promise<void> } | undefined
  let reading = false
  let openingImages = false
  /** Another window has written during a read or write, whose result may therefore be outdated. */
  let mustReadAgain = false
  /** Results of reads and writes that started before a removal are ignored. */
  let removals = 0
  let holders = 0
  let unsubscribe: (() => void) | undefined
  let releaseImages: (() => void) | undefined

  const firstRead = read().then(() => void setLoaded(true))

  /** Keeps the state alive until the returned function is called. */
  function hold() {
    holders++
    settle()
    return () => {
      holders--
      void flush()
    }
  }

  function update(apply: Change<T>) {
    typedEarly ||= target.draft === true
    makeChange(apply)
  }

  /** Reads, changes and writes the stored value, for a target without notifications from other windows. */
  async function updateStored(apply: Change<T>) {
    await firstRead
    await flush()
    await read()
    makeChange(apply)
    await flush()
  }

  function makeChange(apply: Change<T>) {
    earlyChanges?.push(apply)
    unsaved = true
    writeTimer ??= setTimeout(flush, JOIN_WRITES_MS)
    settle()
    change(apply)
  }

  /** Resolves when the changes made so far have been stored, or storing them has failed. */
  async function flush() {
    clearTimeout(writeTimer)
    writeTimer = undefined
    if (writing) await writing.done
    if (earlyChanges && unsaved && readRetry.isExhausted()) void read()
    if (!earlyChanges && unsaved && !writing) write()
    settle()
    await writing?.done
  }

  /** For a closing page, which can't wait for the result of the previous write. */
  function flushAtOnce() {
    const text = currentText()
    // In a browser, a draft's write may still be waiting for another tab, and would be lost with the page.
    const isUnsure = target.draft && writing?.text === text
    if (!writing || !(unsaved || isUnsure)) return void flush()
    send(writing.text, text).catch((error) => console.warn(`The last "${target.key}" was not stored`, error))
  }

  /** Resets the state when its stored value is being deleted. */
  function forget() {
    removals++
    earlyChanges = undefined
    base = null
    unsaved = false
    readRetry.reset()
    writeRetry.reset()
    replace(snapshot(defaults))
    settle()
  }

  async function read() {
    if (reading) return
    const before = { removals, base }
    reading = true
    mustReadAgain = false
    try {
      const text = await readStored(target, platform)
      if (before.removals !== removals) return
      if (earlyChanges) finishFirstRead(text, earlyChanges)
      else if (before.base === base) mergeStored(text)
      else mustReadAgain = true
      readRetry.reset()
    } catch (error) {
      readRetry.handleFailure(error, read)
    } finally {
      reading = false
      settle()
    }
  }

  function finishFirstRead(text: string | null, changes: Change<T>[]) {
    const value = normalize(defaults, text, target.migrate)
    unsaved ||= text !== null && JSON.stringify(value) !== text
    base = text
    earlyChanges = undefined
    // What the user has typed meanwhile didn't start from the stored draft, so it can't be repeated on it.
    if (typedEarly && text !== null) showText(applyChange(text, { base: textOrDefaults(null), next: currentText() }))
    else if (!typedEarly)
      batch(() => {
        replace(value)
        changes.forEach(replay)
      })
    void flush()
  }

  function replay(apply: Change<T>) {
    try {
      change(apply)
    } catch (error) {
      console.warn(`An early change of "${target.key}" does not fit the stored value`, error)
    }
  }

  /** Unlike `overwrite`, this doesn't modify nested objects, which an early change may be about to insert again. */
  function replace(value: T) {
    change((draft) => {
      if (Array.isArray(draft)) draft.length = 0
      for (const key of Object.keys(draft)) if (!Object.hasOwn(value, key)) Reflect.set(draft, key, undefined)
      Object.assign(draft, value)
    })
  }

  function write() {
    const before = removals
    const text = currentText()
    unsaved = false
    // Defaults needn't be stored if nothing is stored yet.
    if (text === textOrDefaults(base)) return
    const done = send(base, text)
      .then(
        (stored) => {
          writing = undefined
          if (before !== removals) return
          base = text
          writeRetry.reset()
          if (target.shared) mergeStored(stored)
        },
        (error) => {
          writing = undefined
          if (before !== removals) return
          unsaved = true
          writeRetry.handleFailure(error, flush)
        }
      )
      .catch((error) => console.error(`The stored "${target.key}" could not be taken over`, error))
      .finally(settle)
    writing = { text, done }
  }

  /** Returns the text that is stored afterwards. */
  async function send(from: string | null, next: string) {
    if (!target.draft || target.shared) return item.store.changeItem(item.key, { base: textOrDefaults(from), next })
    await item.store.setItem(item.key, next)
    return next
  }

  /** Shows the stored text, merged with this page's unsaved changes. */
  function mergeStored(stored: string | null) {
    if (writing) return void (mustReadAgain = true)
    if (stored === base) return
    const text = applyChange(textOrDefaults(stored), { base: textOrDefaults(base), next: currentText() })
    base = stored
    showText(text)
  }

  function showText(text: string) {
    const value = normalize(defaults, text, target.migrate)
    if (!target.draft) return change((draft) => overwrite(draft, value))
    const shown = unwrap(state)
    const known = new Map(blobHolders(shown).map(({ blob }) => [blob.id, blob]))
    for (const holder of blobHolders(value)) holder.blob = { ...(known.get(holder.blob.id) ?? holder.blob) }
    // An editor recognises a changed prompt by its new list, so unchanged members keep their identity.
    const unchanged = Object.entries(shown).filter(([name, member]) => sameJSON(member, Reflect.get(value, name)))
    replace({ ...value, ...Object.fromEntries(unchanged) })
  }

  /** Loads the URLs of images. The text doesn't wait for them, because large images take seconds. */
  async function openImages() {
    const closed = blobHolders(unwrap(state)).flatMap(({ blob }) => (blob.url === undefined ? [{ blob }] : []))
    openingImages = closed.length > 0
    if (!openingImages) return imageRetry.reset()
    try {
      await platform.draftStore.openBlobs(closed)
      const urls = new Map(closed.map(({ blob }) => [blob.id, blob.url]))
      change((draft) => {
        for (const holder of blobHolders(draft)) {
          const { id, url = urls.get(id) } = holder.blob
          if (url !== holder.blob.url) holder.blob = { id, url }
        }
      })
      openingImages = false
      settle()
    } catch (error) {
      imageRetry.handleFailure(error, openImages)
    }
  }

  /** Runs after every step. Reads again if another window has written, and releases what is no longer used. */
  function settle() {
    if (mustReadAgain && !reading && !writing && !earlyChanges) void read()
    const inUse = holders > 0 || unsaved || reading || writing !== undefined
    onUse(inUse)
    if (target.shared) followOtherWindows(inUse)
    if (target.draft && !writeTimer) retainImages(inUse)
    if (target.draft && !target.lazyBlobs && inUse && !openingImages) void openImages()
  }

  function followOtherWindows(wanted: boolean) {
    if (!wanted) {
      unsubscribe?.()
      unsubscribe = undefined
      return
    }
    unsubscribe ??= item.store.subscribe(item.key, (text) => {
      if (earlyChanges || reading) mustReadAgain = true
      else mergeStored(text)
      settle()
    })
  }

  function retainImages(wanted: boolean) {
    releaseImages?.()
    releaseImages = wanted ? platform.draftStore.retain(unwrap(state)) : undefined
  }

  // oxlint-disable-next-line solid/reactivity -- the accessor is handed on, not read
  const ready = Object.assign(loaded, { promise: firstRead })
  return { state, ready, hold, update, updateStored, flush, flushAtOnce, forget }
}
