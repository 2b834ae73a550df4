// Tells a new window which conversation to open. The route is delivered once, and only to the account that has
// requested it.

const SESSION_ROUTE = /^\/(server\/)?[\w-]+\/session\/ses_[\w-]+$/
const MAX_ROUTE_LENGTH = 8192

export function createSessionWindowRoutes<Window extends object>(createWindow: () => Window) {
  const pending = new WeakMap<Window, { route: string; account: string }>()
  return {
    open(route: unknown, account: string) {
      if (typeof route !== "string" || route.length > MAX_ROUTE_LENGTH || !SESSION_ROUTE.test(route))
        throw new Error("Invalid session route")
      const window = createWindow()
      pending.set(window, { route, account })
      return window
    },
    consume(window: Window, account: string) {
      const waiting = pending.get(window)
      pending.delete(window)
      return waiting?.account === account ? waiting.route : undefined
    }
  }
}
