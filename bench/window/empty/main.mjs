// A minimal app. It is the reference for the start and the idle state of the real one.

import { app, BrowserWindow, protocol } from "electron"

protocol.registerSchemesAsPrivileged([{ scheme: "mq", privileges: { standard: true, secure: true } }])

void app.whenReady().then(() => {
  const page = `<!doctype html><link rel="icon" href="data:,"><textarea autofocus></textarea>`
  protocol.handle("mq", () => new Response(page, { headers: { "content-type": "text/html" } }))
  return new BrowserWindow({ width: 1280, height: 800 }).loadURL("mq://renderer/index.html")
})
