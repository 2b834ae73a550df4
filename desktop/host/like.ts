import type { EventEmitter } from "node:events"

/** Any part of one of Electron's interfaces, with its signatures. `Own` names members that hold this layer's objects. */
export type Like<Theirs, Own extends keyof Theirs = never> = Partial<Omit<Theirs, keyof EventEmitter | Own>>

/** The first argument of Electron's events. */
export function createEvent<Details extends object>(details?: Details) {
  const event = {
    defaultPrevented: false,
    preventDefault: () => void (event.defaultPrevented = true)
  }
  return Object.assign(event, details)
}

/** Emits an event and tells whether a listener has prevented its default. */
export function prevented(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emitter.emit(name, event, ...args)
  return event.defaultPrevented
}
