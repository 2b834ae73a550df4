// Remembers which texts a tab has shown since the last one that is known to be stored. The service may have stored any
// of them, and ended before the page got its answer.

import { checksum } from "#renderer/kit/checksum.ts"

export function createShownTexts() {
  let texts: string[] = []
  let checksums: string[] = []

  /** Not computed for every key press, because that takes a millisecond for a long text. */
  function readChecksums() {
    checksums.push(...texts.splice(0).map(checksumOf))
    return checksums
  }

  return {
    add: (text: string) => void texts.push(text),
    /** Starts again, with the checksums from an earlier page if there was one. */
    reset(earlier: string[] = []) {
      texts = []
      checksums = earlier
    },
    has: (text: string) => readChecksums().includes(checksumOf(text)),
    checksums: readChecksums
  }
}

const checksumOf = (text: string) => `${text.length}:${checksum(text)}`
