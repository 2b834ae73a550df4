import type { EventEmitter } from "node:events"

/**
 * Any part of an Electron interface, with the same signatures. `Own` names members that contain objects of this layer.
 */
export type Like<Theirs, Own extends keyof Theirs = never> = Partial<Omit<Theirs, keyof EventEmitter | Own>>

/** Creates the first argument of Electron's events. */
export function createEvent<Details extends object>(details?: Details) {
  const event = {
    defaultPrevented: false,
    preventDefault: () => void (event.defaultPrevented = true)
  }
  return Object.assign(event, details)
}

/** Emits an event, and returns whether a listener has called `preventDefault`. */
export function emitAndCheckPrevented(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emitter.emit(name, event, ...args)
  return event.defaultPrevented
}
