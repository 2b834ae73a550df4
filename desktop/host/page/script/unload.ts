// Runs the handlers for leaving a page, because a page that is removed from its frame gets no events.

/** Returns whether the page objects. */
export default function unload(name: "beforeunload" | "pagehide"): boolean {
  if (name === "pagehide") return !dispatchEvent(new PageTransitionEvent(name))
  // This type of event has no constructor.
  const event = document.createEvent("BeforeUnloadEvent")
  event.initEvent(name, false, true)
  return !dispatchEvent(event) || event.returnValue !== ""
}
