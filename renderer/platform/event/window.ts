// Sends and receives the window events of table.ts. Listeners run synchronously, before the sending call returns.

import { getOwner, onCleanup, untrack } from "solid-js"
import type { Handled, WindowEvents, WindowRequests } from "#renderer/platform/event/table.ts"

type DetailArgument<Detail> = [Detail] extends [void] ? [] : [detail: Detail]

export function sendEvent<Name extends keyof WindowEvents>(
  name: Name,
  ...[detail]: DetailArgument<WindowEvents[Name]>
) {
  dispatch(name, detail)
}

/** Listens until the reactive owner is disposed, if there is one. Returns a function that stops it earlier. */
export const listenTo = <Name extends keyof WindowEvents>(
  name: Name,
  handle: (detail: WindowEvents[Name]) => unknown
) => listen(name, handle)

/** Returns what the receiver has set as `handled`, or undefined if there was no receiver. */
export function sendRequest<Name extends keyof WindowRequests>(name: Name, request: WindowRequests[Name]) {
  const detail: WindowRequests[Name] & Handled = { ...request }
  dispatch(name, detail)
  return detail.handled
}

/** `answer` gets only requests that aren't handled yet, and can leave them to others by returning undefined. */
export const answerRequests = <Name extends keyof WindowRequests>(
  name: Name,
  answer: (request: WindowRequests[Name]) => Handled["handled"]
) =>
  listen<WindowRequests[Name] & Handled>(name, (detail) => {
    if (!detail.handled) detail.handled = answer(detail) ?? detail.handled
  })

/** Untracked, or an effect that sends an event would depend on every signal that the listeners read. */
const dispatch = (name: string, detail: unknown) => untrack(() => dispatchEvent(new CustomEvent(name, { detail })))

function listen<Detail>(name: string, handle: (detail: Detail) => unknown) {
  // The detail is null if the event was sent without one.
  const listener = (event: Event) => event instanceof CustomEvent && handle(event.detail ?? undefined)
  const stop = () => removeEventListener(name, listener)
  addEventListener(name, listener)
  if (getOwner()) onCleanup(stop)
  return stop
}
