// The files that a script's tools answer with. They don't pass through the script, but come with its result.

import type { Attachment } from "#server/tool/tool.ts"

/** A provider refuses a request with too many pictures, and with it every later turn. The user gets them all. */
const MAX_SHOWN = 20
/** The result is stored, and sent to every page, as one piece. */
const MAX_MEGABYTES = 64

export class ScriptFiles {
  readonly all: Attachment[] = []
  #room: number

  constructor(maxLength = MAX_MEGABYTES * 2 ** 20) {
    this.#room = maxLength
  }

  /** Fails the call whose file has no room any more, so that the script learns of it. */
  readonly add = (file: Attachment) => {
    if (file.url.length > this.#room)
      throw new Error(`The tool ran, but the files of one script can have ${MAX_MEGABYTES} MB together, and no more.`)
    this.#room -= file.url.length
    this.all.push(file)
  }

  /** For the result's metadata. */
  get withheld() {
    const reason = `A script can show you ${MAX_SHOWN} at most.`
    const hidden = this.all.flatMap((_, index) => (index < MAX_SHOWN ? [] : [[index, reason]]))
    return hidden.length > 0 && { withheld: Object.fromEntries(hidden) }
  }
}
