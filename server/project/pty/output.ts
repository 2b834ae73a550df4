// Buffers the latest output of a terminal. Positions count UTF-16 units since its start, as pages do.

/** The echo of keystrokes arrives one by one, so small outputs are merged into chunks of this size. */
const minChunkLength = 16 * 1024

export class Output {
  /** The position of the oldest buffered text. */
  start = 0
  /** The position of the next output. */
  end = 0
  private readonly chunks: string[] = []
  private readonly keptLength: number

  constructor(keptLength = 2 * 1024 * 1024) {
    this.keptLength = keptLength
  }

  append(text: string) {
    const { chunks } = this
    const last = chunks.at(-1)
    if (last !== undefined && last.length < minChunkLength) chunks[chunks.length - 1] = last + text
    else chunks.push(text)
    this.end += text.length
    while (this.end - this.start - chunks[0]!.length >= this.keptLength) this.start += chunks.shift()!.length
  }

  /**
   * Returns the output after a position, or after the nearest buffered one. For a negative position, returns no old
   * output.
   */
  readAfter(wanted: number) {
    const position = wanted < 0 ? this.end : Math.min(Math.max(wanted, this.start), this.end)
    let skipped = position - this.start
    const chunks = this.chunks.flatMap((chunk) => {
      const rest = chunk.slice(skipped)
      skipped = Math.max(skipped - chunk.length, 0)
      return rest === "" ? [] : rest
    })
    return { position, chunks }
  }
}
