// Replaces Electron's binary: `node desktop/host/main.mjs <folder> [switches]` corresponds to `electron <folder>
// [switches]`. It is JavaScript, so that a start with cached code doesn't have to load Node's type stripper.

import { enableCompileCache, registerHooks } from "node:module"
import { pathToFileURL } from "node:url"

enableCompileCache()
process.argv.splice(1, 1)
const resourcesPath = process.env["DESKTOP_HOST_RESOURCES"] ?? import.meta.dirname
Object.assign(process, { type: "browser", defaultApp: true, resourcesPath })

const electron = new URL("./electron.ts", import.meta.url).href
registerHooks({
  resolve: (name, context, next) =>
    name === "electron" || name === "electron/main" ? { url: electron, shortCircuit: true } : next(name, context)
})

// Imported after the compile cache is enabled, so that it contains them.
const { app } = await import("#desktop/host/app/app.ts")
const { program } = await import("#desktop/host/app/program.ts")

// Electron's main process also continues after these errors.
process.on("unhandledRejection", (error) => console.error("Unhandled rejection:", error))
process.on("uncaughtException", (error) => {
  // Writing an error about a broken pipe or a closed terminal to that same output would cause an endless loop.
  if (error.code !== "EPIPE" && error.code !== "EIO") console.error("Uncaught exception:", error)
  // Unless the app listens too, Electron stops it with a dialog about the error.
  if (process.listenerCount("uncaughtException") === 1) app.exit(1)
})
process.on("disconnect", () => app.quit())
// The first signal requests a normal quit. Without a listener, the second one ends the process immediately.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => app.quit())

try {
  const hint = "The main module has not run to its end: does it await app.whenReady() at its top level?"
  const late = setTimeout(() => console.error(hint), 10_000)
  await import(pathToFileURL(program.main).href)
  clearTimeout(late)
  await app.start()
} catch (error) {
  console.error(`${app.getName()} could not start.`, error)
  app.exit(1)
}
