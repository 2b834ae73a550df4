import { join } from "node:path"
import { build } from "vite"

// A test run would hand its own mode down.
process.env["NODE_ENV"] = "production"
await build({
  configFile: join(import.meta.dirname, "../../vite.config.ts"),
  // Node runs it as it is; bundled first, it would be slower and print its timings.
  configLoader: "native",
  logLevel: "warn",
  build: { rolldownOptions: { checks: { bundlerTimings: false } } }
})
