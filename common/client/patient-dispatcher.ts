interface Dispatcher {
  readonly dispatch: (options: object, handler: unknown) => boolean
}

/** Node's fetch gives up after five silent minutes, and a turn may take longer. Browsers pass over this option. */
export const patientDispatcher: Dispatcher = {
  dispatch: (options, handler) => {
    const usual: Dispatcher = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1"))
    return usual.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler)
  }
}
