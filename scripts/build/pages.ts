import { join } from "node:path"
import { build } from "vite"

// A test run would hand its own mode down.
process.env["NODE_ENV"] = "production"
await build({
  configFile: join(import.meta.dirname, "../../vite.config.ts"),
  logLevel: "warn",
  build: { rolldownOptions: { checks: { bundlerTimings: false } } }
})
