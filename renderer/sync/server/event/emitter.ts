import { getOwner, onCleanup } from "solid-js"

/** `on` and `listen` return a function that removes the listener. It is also removed with the reactive owner. */
interface Emitter<Events> {
  emit<Name extends keyof Events>(name: Name, details: Events[Name]): void
  on<Name extends keyof Events>(name: Name, handler: (details: Events[Name]) => void): () => void
  listen(listener: (emission: Emission<Events>) => void): () => void
}

type Emission<Events> = { [Name in keyof Events]: { name: Name; details: Events[Name] } }[keyof Events]

/** Listeners are called in the order in which they were added. The stores are the first, so all others see new data. */
export function createEmitter<Events>(): Emitter<Events> {
  const listeners = new Set<(emission: Emission<Events>) => void>()

  const listen: Emitter<Events>["listen"] = (listener) => {
    const entry = (emission: Emission<Events>) => listener(emission)
    const stop = () => void listeners.delete(entry)
    listeners.add(entry)
    if (getOwner()) onCleanup(stop)
    return stop
  }

  return {
    listen,
    on: (name, handler) => listen((emission) => emission.name === name && handler(emission.details as never)),
    emit(name, details) {
      const emission = { name, details }
      for (const listener of Array.from(listeners)) {
        try {
          if (listeners.has(listener)) listener(emission)
        } catch (error) {
          console.error(`A listener failed on an event of ${String(name)}`, error)
        }
      }
    }
  }
}
