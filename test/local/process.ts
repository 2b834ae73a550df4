// Runs the program of the local services in plain Node. The channel to the parent process replaces Electron's parent
// port.

const parentPort = {
  postMessage: (message: object) => process.send?.(message),
  on: (event: "message", listener: (message: { data: unknown }) => void) =>
    process.on(event, (data) => listener({ data }))
}

Object.assign(process, { parentPort })
process.once("disconnect", () => process.exit(1))
await import(new URL("../../desktop/local/main.ts", import.meta.url).href)
