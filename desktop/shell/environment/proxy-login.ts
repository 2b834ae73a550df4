// Chromium ignores the name and password in the address of a proxy, and asks the program for them.

import { app } from "electron"
import { proxyLogin } from "#common/network/proxy.ts"

export function answerProxyLogins() {
  app.on("login", (event, _page, { firstAuthAttempt }, { isProxy, host, port }, callback) => {
    // A refused password isn't sent again, as the account could get locked. For a WebSocket, this is never the first
    // attempt, but it uses the login of the page that has opened it.
    if (!isProxy || !firstAuthAttempt) return
    const login = proxyLogin(host, port, process.env)
    if (!login) return
    event.preventDefault()
    callback(login.username, login.password)
  })
}
