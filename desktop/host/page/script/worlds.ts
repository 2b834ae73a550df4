// Implements `contextBridge`. One end runs in the page's own world and the other in that of the preload script. Data is
// copied. Functions and promises are replaced by numbers, and called or settled through events of the document, which
// are synchronous.

type Callable = (...args: unknown[]) => unknown
type TransferredValue =
  | { data: unknown }
  | { function: number }
  | { promise: number }
  | { list: TransferredValue[] }
  | { record: [string, TransferredValue][] }
type Outcome = { value: TransferredValue } | { error: TransferredValue }
type WorldMessage =
  | { call: number; args: TransferredValue[] }
  | { outcome: Outcome }
  | { settled: number; outcome: Outcome }
  | { drop: number }
  | { expose: string; value: TransferredValue }

/** The names of the events are secret. Returns `exposeInMainWorld`. */
export default function worlds(sendingEvent: string, receivingEvent: string) {
  // Saved before the page's scripts can replace them.
  const dispatch = document.dispatchEvent.bind(document)
  const { CustomEvent, Promise, structuredClone } = globalThis
  const post = (detail: WorldMessage) => void dispatch(new CustomEvent(sendingEvent, { detail }))

  const exportedFunctions = new Map<number, Callable>()
  const numbers = new WeakMap<Callable, number>()
  const importedFunctions = new Map<number, WeakRef<Callable>>()
  // Keeps a function as long as the other world refers to it.
  const unusedFunctions = new FinalizationRegistry<number>((number) => {
    if (importedFunctions.get(number)?.deref()) return
    importedFunctions.delete(number)
    post({ drop: number })
  })
  const outcomes: Outcome[] = []
  /** The functions that settle this world's copies of the other world's promises. */
  const pendingPromises = new Map<number, (outcome: Outcome) => void>()
  let count = 0

  function exportFunction(callable: Callable): number {
    const number = numbers.get(callable) ?? ++count
    numbers.set(callable, number)
    exportedFunctions.set(number, callable)
    return number
  }

  function importFunction(number: number): Callable {
    const existing = importedFunctions.get(number)?.deref()
    if (existing) return existing
    const callable: Callable = (...args) => {
      post({ call: number, args: args.map(toTransferred) })
      const outcome = outcomes.pop()
      if (outcome && "error" in outcome) throw fromTransferred(outcome.error)
      return outcome && fromTransferred(outcome.value)
    }
    importedFunctions.set(number, new WeakRef(callable))
    unusedFunctions.register(callable, number)
    return callable
  }

  function toTransferred(value: unknown): TransferredValue {
    if (isCallable(value)) return { function: exportFunction(value) }
    if (value instanceof Promise) {
      const promise = ++count
      const settle = (outcome: Outcome) => post({ settled: promise, outcome })
      value
        .then((result) => settle({ value: toTransferred(result) }))
        .catch((error) => settle({ error: toTransferred(error) }))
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
      const record = Object.entries(value ?? {}).map(([key, item]): [string, TransferredValue] => [
        key,
        toTransferred(item)
      ])
      if (record.every(([, item]) => "data" in item)) throw error
      return Array.isArray(value) ? { list: record.map(([, item]) => item) } : { record }
    }
  }

  function fromTransferred(value: TransferredValue): unknown {
    if ("function" in value) return importFunction(value.function)
    if ("promise" in value)
      return new Promise((done, fail) =>
        pendingPromises.set(value.promise, (outcome) =>
          "error" in outcome ? fail(fromTransferred(outcome.error)) : done(fromTransferred(outcome.value))
        )
      )
    if ("list" in value) return value.list.map(fromTransferred)
    if ("record" in value) return Object.fromEntries(value.record.map(([key, item]) => [key, fromTransferred(item)]))
    return value.data
  }

  function receive(message: WorldMessage) {
    if ("settled" in message) {
      pendingPromises.get(message.settled)?.(message.outcome)
      return pendingPromises.delete(message.settled)
    }
    if ("outcome" in message) return outcomes.push(message.outcome)
    if ("expose" in message)
      return Object.defineProperty(globalThis, message.expose, {
        value: Object.freeze(fromTransferred(message.value)),
        enumerable: true
      })
    if ("drop" in message) return exportedFunctions.delete(message.drop)
    try {
      post({
        outcome: { value: toTransferred(exportedFunctions.get(message.call)?.(...message.args.map(fromTransferred))) }
      })
    } catch (error) {
      post({ outcome: { error: toTransferred(error) } })
    }
  }

  document.addEventListener(receivingEvent, (event) => event instanceof CustomEvent && receive(event.detail))
  return (name: string, value: unknown) => post({ expose: name, value: toTransferred(value) })
}

function isCallable(value: unknown): value is Callable {
  return typeof value === "function"
}
