interface Dispatcher {
  readonly dispatch: (options: object, handler: unknown) => boolean
}

/**
 * Removes the timeout of Node's fetch, which is five minutes without data: a turn may take longer. Browsers ignore this
 * option.
 */
export const noTimeoutDispatcher: Dispatcher = {
  dispatch: (options, handler) => {
    const defaultDispatcher: Dispatcher = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1"))
    return defaultDispatcher.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler)
  }
}
