import type { StoreChange } from "#common/store-change.ts"

export interface TextStore {
  getItem(key: string): Promise<string | null>
  setItem(key: string, text: string): Promise<void>
  removeItem(key: string): Promise<void>
}

/** A store that all windows share. */
export interface NamedStore extends TextStore {
  /** Merges the change into what is stored, in one step, and answers the result. */
  changeItem(key: string, change: StoreChange): Promise<string>
  /** Tells what other windows store under the key, until the returned function is called. */
  subscribe(key: string, listener: (text: string | null) => void): () => void
}
