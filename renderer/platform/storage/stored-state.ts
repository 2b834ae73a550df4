// One state in step with its stored text: the first read, joined writes, and what other windows store.

import { batch, createSignal, untrack } from "solid-js"
import { unwrap } from "solid-js/store"
import { applyStoreChange } from "#common/store-change.ts"
import { createState, overwrite, snapshot, type State } from "#renderer/kit/state.ts"
import type { Platform } from "../platform.ts"
import { createRetry } from "./failure.ts"
import { normalize, placesOf, readStored } from "./read.ts"
import type { PersistTarget } from "./target.ts"

const JOIN_WRITES_MS = 100

export class StoredState<T extends object> {
  readonly state: Readonly<T>
  readonly ready

  readonly #target: PersistTarget
  readonly #defaults: T
  readonly #platform: Platform
  readonly #onUse: (inUse: boolean) => void
  readonly #change: State<T>[1]
  readonly #retry

  /** The changes made before a read has succeeded. Nothing is written while this list exists. */
  #early: ((draft: T) => void)[] | undefined = []
  /** The text that the next write's changes are measured from; null while nothing is stored. */
  #base: string | null = null
  #rolledBack = false
  #unsaved = false
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #writes = new Set<Promise<void>>()
  #reading = false
  /** Another window has written while a read or write was under way, whose answer may be older. */
  #overtaken = false
  /** Counts removals: the answer to whatever began before one is void. */
  #generation = 0
  #holders = 0
  #unsubscribe: (() => void) | undefined
  #releaseImages: (() => void) | undefined

  constructor(target: PersistTarget, defaults: T, platform: Platform, onUse: (inUse: boolean) => void) {
    this.#target = target
    this.#defaults = snapshot(defaults)
    this.#platform = platform
    this.#onUse = onUse
    this.#retry = createRetry(target.key, platform)
    const [state, change] = createState(defaults)
    this.state = state
    this.#change = change
    const [ready, setReady] = createSignal(false)
    // oxlint-disable-next-line solid/reactivity -- the accessor is handed on, not read
    this.ready = Object.assign(ready, { promise: this.#read().then(() => void setReady(true)) })
  }

  /** Keeps the state alive until the returned function is called. */
  hold() {
    this.#holders++
    this.#settle()
    return () => {
      this.#holders--
      void this.flush()
    }
  }

  update(change: (draft: T) => void) {
    this.#early?.push(change)
    this.#unsaved = true
    this.#timer ??= setTimeout(() => void this.flush(), JOIN_WRITES_MS)
    this.#settle()
    this.#change(change)
  }

  async flush() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.#unsaved && !this.#early) this.#write()
    else if (this.#unsaved && this.#retry.exhausted()) void this.#read()
    this.#settle()
    await Promise.all(this.#writes)
  }

  /** Reads the stored value again, for a target of which other windows' writes are not told. */
  async refresh() {
    await this.ready.promise
    await this.flush()
    await this.#read()
  }

  /** The stored value is being deleted. */
  forget() {
    this.#generation++
    this.#early = undefined
    this.#base = null
    this.#unsaved = false
    this.#retry.succeeded()
    this.#replace(snapshot(this.#defaults))
    this.#settle()
  }

  async #read() {
    if (this.#reading) return
    const [generation, base] = [this.#generation, this.#base]
    this.#reading = true
    this.#overtaken = false
    try {
      const text = await readStored(this.#target, this.#platform)
      if (generation !== this.#generation) return
      if (this.#early) this.#open(text, this.#early)
      else if (base === this.#base) this.#takeOver(text)
      else this.#overtaken = true
      this.#retry.succeeded()
    } catch (error) {
      this.#retry.failed("read", error, () => void this.#read())
    } finally {
      this.#reading = false
      this.#settle()
    }
  }

  #open(text: string | null, early: ((draft: T) => void)[]) {
    const value = normalize(this.#defaults, text, this.#target.migrate)
    if (text !== null && JSON.stringify(value) !== text) this.#unsaved = true
    this.#base = text
    this.#early = undefined
    // What the user has typed meanwhile is newer than a stored draft.
    if (!this.#target.draft || early.length === 0)
      batch(() => {
        this.#replace(value)
        for (const change of early) this.#replay(change)
      })
    void this.flush()
  }

  #replay(change: (draft: T) => void) {
    try {
      this.#change(change)
    } catch (error) {
      console.warn(`An early change of "${this.#target.key}" does not fit the stored value`, error)
    }
  }

  /** Unlike `overwrite` this changes no nested object, which an early change may be about to put in again. */
  #replace(value: T) {
    this.#change((draft) => {
      if (Array.isArray(draft)) draft.length = 0
      for (const key of Object.keys(draft)) if (!Object.hasOwn(value, key)) Reflect.set(draft, key, undefined)
      Object.assign(draft, value)
    })
  }

  #write() {
    const [generation, base, next] = [this.#generation, this.#base, this.#text()]
    this.#unsaved = false
    if (next === base) return
    this.#base = next
    const write: Promise<void> = this.#send(base, next)
      .finally(() => this.#writes.delete(write))
      .then((stored) => {
        if (generation !== this.#generation) return
        this.#retry.succeeded()
        if (!this.#target.shared || stored === next) return
        if (this.#base === next) this.#takeOver(stored)
        else this.#overtaken = true
      })
      .catch((error) => {
        if (generation !== this.#generation) return
        // The next write has to carry the changes of the oldest one that failed.
        if (!this.#rolledBack) this.#base = base
        this.#rolledBack = true
        this.#unsaved = true
        this.#retry.failed("write", error, () => void this.flush())
      })
      .finally(() => this.#settle())
    this.#rolledBack = false
    this.#writes.add(write)
  }

  async #send(base: string | null, next: string) {
    const { storage, key, draft } = this.#target
    if (!draft) return this.#platform.storage(storage).changeItem(key, { base: this.#textOf(base), next })
    const [place] = placesOf(this.#target, this.#platform)
    await place.store.setItem(place.key, next)
    return next
  }

  /** Shows what is stored now, with this page's unsaved changes laid over it. */
  #takeOver(stored: string | null) {
    if (stored === this.#base) return
    if (this.#writes.size > 0) return void (this.#overtaken = true)
    const text = applyStoreChange(this.#textOf(stored), { base: this.#textOf(this.#base), next: this.#text() })
    const value = normalize(this.#defaults, text, this.#target.migrate)
    this.#base = stored
    this.#change((draft) => overwrite(draft, value))
  }

  #text = () => JSON.stringify(untrack(() => unwrap(this.state)))
  #textOf = (stored: string | null) => stored ?? JSON.stringify(this.#defaults)

  /** Runs after every step: catches up with other windows, and lets go when nothing is held or left to write. */
  #settle() {
    const busy = this.#reading || this.#writes.size > 0
    if (this.#overtaken && !busy && !this.#early) return void this.#read()
    const inUse = busy || this.#holders > 0 || this.#unsaved
    this.#onUse(inUse)
    if (this.#target.draft && !this.#timer) this.#retainImages(inUse)
    if (inUse && this.#target.shared) {
      this.#unsubscribe ??= this.#platform.storage(this.#target.storage).subscribe(this.#target.key, (text) => {
        if (this.#early || this.#reading) this.#overtaken = true
        else this.#takeOver(text)
      })
      return
    }
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
  }

  #retainImages(inUse: boolean) {
    const release = this.#releaseImages
    this.#releaseImages = inUse ? this.#platform.draftStore.retain(unwrap(this.state)) : undefined
    release?.()
  }
}
