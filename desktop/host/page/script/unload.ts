// A page that is taken out of its frame hears nothing of it, so it is told beforehand.

/** Answers whether the page objects. */
export default function unload(name: "beforeunload" | "pagehide"): boolean {
  if (name === "pagehide") return !dispatchEvent(new PageTransitionEvent(name))
  // This kind of event has no constructor.
  const event = document.createEvent("BeforeUnloadEvent")
  event.initEvent(name, false, true)
  return !dispatchEvent(event) || event.returnValue !== ""
}
