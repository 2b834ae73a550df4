// Collects the files that a script's tools return. The script doesn't see them; they are attached to its result.

import type { Attachment } from "#server/tool/tool.ts"

/**
 * Providers refuse requests with too many pictures, which would break all later turns as well. The user sees all of
 * them.
 */
const MAX_SHOWN = 20
/** The result is stored and sent to the clients as one piece. */
const MAX_MEGABYTES = 64

export class ScriptFiles {
  readonly attachments: Attachment[] = []
  #remainingLength: number

  constructor(maxLength = MAX_MEGABYTES * 2 ** 20) {
    this.#remainingLength = maxLength
  }

  /** Throws if the file exceeds the limit. The call fails then, so that the script can react. */
  readonly add = (file: Attachment) => {
    if (file.url.length > this.#remainingLength)
      throw new Error(`The tool ran, but the files of one script can have ${MAX_MEGABYTES} MB together, and no more.`)
    this.#remainingLength -= file.url.length
    this.attachments.push(file)
  }

  /** For the metadata of the result. */
  get withheld() {
    const reason = `A script can show you ${MAX_SHOWN} at most.`
    const hidden = this.attachments.flatMap((_, index) => (index < MAX_SHOWN ? [] : [[index, reason]]))
    return hidden.length > 0 && { withheld: Object.fromEntries(hidden) }
  }
}
