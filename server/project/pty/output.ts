// The latest output of a terminal. Positions count UTF-16 units from its very first character, as pages do.

/** Keystrokes are echoed one by one; they share a chunk. */
const minChunkLength = 16 * 1024

export class Output {
  /** The position of the oldest text that is kept. */
  start = 0
  /** The position of the text that comes next. */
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

  /** What follows a position, or the nearest one that is kept. A negative one asks for nothing old. */
  after(wanted: number) {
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
