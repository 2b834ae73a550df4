// Sending and hearing the events of the table. Listeners run before the sender's call returns.

import { getOwner, onCleanup, untrack } from "solid-js"
import type { Handled, WindowEvents, WindowRequests } from "#renderer/platform/event/table.ts"

type DetailArgument<Detail> = [Detail] extends [void] ? [] : [detail: Detail]

export function sendEvent<Name extends keyof WindowEvents>(
  name: Name,
  ...[detail]: DetailArgument<WindowEvents[Name]>
) {
  dispatch(name, detail)
}

/** Lasts as long as the reactive owner, if there is one. Answers the function that ends it sooner. */
export const listenTo = <Name extends keyof WindowEvents>(name: Name, hear: (detail: WindowEvents[Name]) => unknown) =>
  listen(name, hear)

/** Answers what the receiver made of the request, or nothing when there was none. */
export function sendRequest<Name extends keyof WindowRequests>(name: Name, request: WindowRequests[Name]) {
  const detail: WindowRequests[Name] & Handled = { ...request }
  dispatch(name, detail)
  return detail.handled
}

/** `answer` sees only requests that nobody has taken, and leaves one to others by returning nothing or false. */
export const answerRequests = <Name extends keyof WindowRequests>(
  name: Name,
  answer: (request: WindowRequests[Name]) => Handled["handled"]
) =>
  listen<WindowRequests[Name] & Handled>(name, (detail) => {
    if (!detail.handled) detail.handled = answer(detail) ?? detail.handled
  })

/** Untracked, or an effect that sends would depend on whatever the listeners read. */
const dispatch = (name: string, detail: unknown) => untrack(() => dispatchEvent(new CustomEvent(name, { detail })))

function listen<Detail>(name: string, hear: (detail: Detail) => unknown) {
  // An event that was sent without a detail has null there.
  const listener = (event: Event) => event instanceof CustomEvent && hear(event.detail ?? undefined)
  const stop = () => removeEventListener(name, listener)
  addEventListener(name, listener)
  if (getOwner()) onCleanup(stop)
  return stop
}
