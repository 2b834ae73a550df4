interface Dispatcher {
  readonly dispatch: (options: object, handler: unknown) => boolean
}

/**
 * Servers may announce that they keep idle connections for minutes. After sleep or in another network these are dead, but a
 * request would still wait for its answer there.
 */
export const connectionLimits = { keepAliveMaxTimeout: 4000 }

/**
 * Whether the computer may have slept since the last request. No timer ran then, so its connections are still kept. The
 * clocks of macOS and Windows go on during a sleep, so that only the time since then can tell.
 */
export const mayHaveSlept = (lastRequestAt: number) => Math.abs(Date.now() - lastRequestAt) > 60_000

interface OwnDispatcher {
  readonly model: Dispatcher
  readonly dispatcher: Dispatcher
  lastRequestAt: number
}

let own: OwnDispatcher | undefined

/** Makes a dispatcher of the same class as Node's own, which can't be imported. One of a plugin is used as it is. */
function dispatcherLike(model: Dispatcher) {
  if (!/^(Agent|EnvHttpProxyAgent)$/.test(model.constructor.name)) return model
  if (own?.model !== model || mayHaveSlept(own.lastRequestAt)) {
    const DispatcherClass = model.constructor as new (options: object) => Dispatcher
    own = { model, dispatcher: new DispatcherClass(connectionLimits), lastRequestAt: 0 }
  }
  own.lastRequestAt = Date.now()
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
