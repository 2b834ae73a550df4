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

/** Only Node's own classes take options. The package "undici" puts another one in their place as soon as it is loaded. */
const canCopy = (model: Dispatcher) => /^(Agent|EnvHttpProxyAgent)$/.test(model.constructor.name)

/** Makes a dispatcher of the same class as Node's own, which can't be imported. */
function dispatcherLike(model: Dispatcher) {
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
    const patientOptions = { ...options, headersTimeout: 0, bodyTimeout: 0 }
    return canCopy(defaultDispatcher)
      ? dispatcherLike(defaultDispatcher).dispatch(patientOptions, handler)
      : // Closes the connection after the response.
        defaultDispatcher.dispatch({ ...patientOptions, reset: true }, handler)
  }
}
