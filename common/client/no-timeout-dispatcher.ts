interface Dispatcher {
  readonly dispatch: (options: object, handler: unknown) => boolean
}

/**
 * Servers may announce that they keep idle connections for minutes. After sleep or in another network these are dead, but a
 * request would still wait for its answer there.
 */
export const connectionLimits = { keepAliveMaxTimeout: 4000 }

interface OwnDispatcher {
  readonly model: Dispatcher
  readonly dispatcher: Dispatcher
  /** When the process began, by the time of day. It is later after a sleep, during which no timer ran. */
  readonly began: number
}

let own: OwnDispatcher | undefined

/** Makes a dispatcher of the same class as Node's own, which can't be imported. One of a plugin is used as it is. */
function dispatcherLike(model: Dispatcher) {
  if (!/^(Agent|EnvHttpProxyAgent)$/.test(model.constructor.name)) return model
  const began = Date.now() - performance.now()
  if (own?.model !== model || Math.abs(began - own.began) > 1000) {
    const DispatcherClass = model.constructor as new (options: object) => Dispatcher
    own = { model, dispatcher: new DispatcherClass(connectionLimits), began }
  }
  return own.dispatcher
}

/**
 * Removes the timeout of Node's fetch, which is five minutes without data: a turn may take longer. Browsers ignore this
 * option.
 */
export const noTimeoutDispatcher: Dispatcher = {
  dispatch: (options, handler) => {
    const defaultDispatcher: Dispatcher = Reflect.get(globalThis, Symbol.for("undici.globalDispatcher.1"))
    return dispatcherLike(defaultDispatcher).dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler)
  }
}
