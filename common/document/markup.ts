// Parses untrusted XML and HTML.

import { Parser } from "htmlparser2"

/** Takes some seconds. Real documents need less than a tenth of it. */
const MAX_STEPS = 1_000_000_000

/** The package goes through all open elements at each tag. With a million of them, it would take hours. */
export class MarkupParser extends Parser {
  #steps = 0

  /** The package calls this at each tag. */
  protected override isVoidElement(name: string) {
    this.#steps += this["stack"].length
    if (this.#steps > MAX_STEPS) throw new Error("Too many elements are open at once")
    return super.isVoidElement(name)
  }
}
