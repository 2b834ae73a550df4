import { createRoot, getOwner, type Owner, runWithOwner } from "solid-js"

/** Keeps named values for each tab until it is closed. Each value has a reactive root of its own below `owner`. */
export function createTabMemory(owner: Owner | null) {
  const tabs = new Map<string, Map<string, { value: unknown; dispose: () => void }>>()

  /** The caller must use the type with which the value was created. */
  const get = <Value>(key: string, name: string) => tabs.get(key)?.get(name)?.value as Value | undefined

  function ensure<Value>(key: string, name: string, create: () => Value) {
    const pieces = tabs.get(key) ?? new Map<string, { value: unknown; dispose: () => void }>()
    tabs.set(key, pieces)
    const piece = pieces.get(name) ?? open(create)
    pieces.set(name, piece)
    return piece.value as Value
  }

  /** Doesn't pass `create` to `createRoot`, which keeps a reference to its function and so to the calling page. */
  function open<Value>(create: () => Value) {
    const scope = createRoot((dispose) => ({ owner: getOwner(), dispose }), owner)
    return { value: runWithOwner(scope.owner, create), dispose: scope.dispose }
  }

  function remove(key: string) {
    const pieces = tabs.get(key)
    tabs.delete(key)
    for (const piece of pieces?.values() ?? []) piece.dispose()
  }

  const dispose = () => [...tabs.keys()].forEach(remove)

  return { get, ensure, remove, dispose }
}
