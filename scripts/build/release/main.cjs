try {
  require("./server.js").main()
} catch (error) {
  // The folders for data and settings can't be created.
  if (!error.syscall) throw error
  console.error(`The server could not start. ${error.message}`)
  process.exitCode = 1
}
