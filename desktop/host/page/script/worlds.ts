// Implements `contextBridge`. One end runs in the page's own world and the other in that of the preload script. Data is
// copied. Functions and promises are replaced by numbers, and called or settled through events of the document, which
// are synchronous.

type Callable = (...args: unknown[]) => unknown
type Crossing =
  | { data: unknown }
  | { function: number }
  | { promise: number }
  | { list: Crossing[] }
  | { record: [string, Crossing][] }
type Outcome = { value: Crossing } | { error: Crossing }
type Letter =
  | { call: number; args: Crossing[] }
  | { outcome: Outcome }
  | { settled: number; outcome: Outcome }
  | { drop: number }
  | { expose: string; value: Crossing }

/** `out` and `back` are secret event names. Returns `exposeInMainWorld`. */
export default function worlds(out: string, back: string) {
  // Saved before the page's scripts can replace them.
  const dispatch = document.dispatchEvent.bind(document)
  const { CustomEvent, Promise, structuredClone } = globalThis
  const post = (detail: Letter) => void dispatch(new CustomEvent(out, { detail }))

  const lent = new Map<number, Callable>()
  const numbers = new WeakMap<Callable, number>()
  const borrowed = new Map<number, WeakRef<Callable>>()
  // Keeps a function as long as the other world refers to it.
  const dropped = new FinalizationRegistry<number>((number) => {
    if (borrowed.get(number)?.deref()) return
    borrowed.delete(number)
    post({ drop: number })
  })
  const outcomes: Outcome[] = []
  /** The functions that settle this world's copies of the other world's promises. */
  const awaited = new Map<number, (outcome: Outcome) => void>()
  let count = 0

  function lend(callable: Callable): number {
    const number = numbers.get(callable) ?? ++count
    numbers.set(callable, number)
    lent.set(number, callable)
    return number
  }

  function borrow(number: number): Callable {
    const known = borrowed.get(number)?.deref()
    if (known) return known
    const callable: Callable = (...args) => {
      post({ call: number, args: args.map(give) })
      const outcome = outcomes.pop()
      if (outcome && "error" in outcome) throw take(outcome.error)
      return outcome && take(outcome.value)
    }
    borrowed.set(number, new WeakRef(callable))
    dropped.register(callable, number)
    return callable
  }

  function give(value: unknown): Crossing {
    if (isCallable(value)) return { function: lend(value) }
    if (value instanceof Promise) {
      const promise = ++count
      const settle = (outcome: Outcome) => post({ settled: promise, outcome })
      value.then((result) => settle({ value: give(result) })).catch((error) => settle({ error: give(error) }))
      return { promise }
    }
    // Binary data isn't copied here, because the event copies it anyway. A second copy of a scanned paper would double
    // the time.
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return { data: value }
    try {
      return { data: structuredClone(value) }
    } catch (error) {
      // Objects that contain functions are transferred member by member. Others that can't be cloned, such as the proxy
      // of a reactive store, cause an error.
      const record = Object.entries(value ?? {}).map(([key, item]): [string, Crossing] => [key, give(item)])
      if (record.every(([, item]) => "data" in item)) throw error
      return Array.isArray(value) ? { list: record.map(([, item]) => item) } : { record }
    }
  }

  function take(value: Crossing): unknown {
    if ("function" in value) return borrow(value.function)
    if ("promise" in value)
      return new Promise((done, fail) =>
        awaited.set(value.promise, (outcome) =>
          "error" in outcome ? fail(take(outcome.error)) : done(take(outcome.value))
        )
      )
    if ("list" in value) return value.list.map(take)
    if ("record" in value) return Object.fromEntries(value.record.map(([key, item]) => [key, take(item)]))
    return value.data
  }

  function receive(letter: Letter) {
    if ("settled" in letter) {
      awaited.get(letter.settled)?.(letter.outcome)
      return awaited.delete(letter.settled)
    }
    if ("outcome" in letter) return outcomes.push(letter.outcome)
    if ("expose" in letter)
      return Object.defineProperty(globalThis, letter.expose, {
        value: Object.freeze(take(letter.value)),
        enumerable: true
      })
    if ("drop" in letter) return lent.delete(letter.drop)
    try {
      post({ outcome: { value: give(lent.get(letter.call)?.(...letter.args.map(take))) } })
    } catch (error) {
      post({ outcome: { error: give(error) } })
    }
  }

  document.addEventListener(back, (event) => event instanceof CustomEvent && receive(event.detail))
  return (name: string, value: unknown) => post({ expose: name, value: give(value) })
}

function isCallable(value: unknown): value is Callable {
  return typeof value === "function"
}
