// The least that an app can be: what the real one's start and rest are measured against.

import { app, BrowserWindow, protocol } from "electron"

protocol.registerSchemesAsPrivileged([{ scheme: "mq", privileges: { standard: true, secure: true } }])

void app.whenReady().then(() => {
  const page = `<!doctype html><link rel="icon" href="data:,"><textarea autofocus></textarea>`
  protocol.handle("mq", () => new Response(page, { headers: { "content-type": "text/html" } }))
  return new BrowserWindow({ width: 1280, height: 800 }).loadURL("mq://renderer/index.html")
})
