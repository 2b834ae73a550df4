import { createRoot, getOwner, type Owner, runWithOwner } from "solid-js"

/** Named pieces of state that live as long as their tab. Each has a reactive scope of its own under `owner`. */
export function createTabMemory(owner: Owner | null) {
  const tabs = new Map<string, Map<string, { value: unknown; dispose: () => void }>>()

  /** Whoever names a piece decides its type. */
  const get = <Value>(key: string, name: string) => tabs.get(key)?.get(name)?.value as Value | undefined

  function ensure<Value>(key: string, name: string, create: () => Value) {
    const pieces = tabs.get(key) ?? new Map<string, { value: unknown; dispose: () => void }>()
    tabs.set(key, pieces)
    const piece = pieces.get(name) ?? open(create)
    pieces.set(name, piece)
    return piece.value as Value
  }

  /** A root keeps the function that it was made with, and `create` would keep the whole page that asked. */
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
